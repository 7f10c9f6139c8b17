/**
 * The steps of a run that moves media files from the local disk to the distributed drive. Each step has its own reason
 * to move files.
 */
import { DAY_MS, HOUR_MS } from '@tarvesk/basics';
import type { MediaStore } from '../store/index.ts';
import type { Failures } from './failures.ts';
import type { MoveOptions, Moves } from './move.ts';
import type { Packs } from './packs.ts';
import { PACK_SMALL, PACK_TARGET } from './seal.ts';
import type { TierChoices } from './settings.ts';
import type { TierParts } from './types.ts';

const PACK_WAIT_MS = HOUR_MS;
const PER_TICK_BYTES = 1024 ** 3;
const PER_TICK_FILES = 50;
const GROUP_PER_TICK_FILES = 150;
const PACKS_PER_TICK = 20;
const REPACK_PER_TICK = 2;
const LOOKED_AT = 5000;
const HIGH_WATER = 0.8;
const LOW_WATER = 0.7;
const PACK_FAILED = { why: 'пачка мелочи не уложилась', reason: 'пачка: ' };

export interface Tally {
  moved: number;
  movedBytes: number;
  packedFiles: number;
  repacked: number;
  cacheDropped: number;
}

interface Candidate {
  id: string;
  at: number;
  bytes: number;
  cold: boolean;
}

interface StepParts extends Pick<TierParts, 'storage' | 'now'> {
  packs: Packs;
  store: MediaStore;
  moves: Moves;
  failures: Failures;
  choices: () => TierChoices;
  isStopped: () => boolean;
}

const sizeOf = (files: readonly Candidate[]): number => files.reduce((sum, { bytes }) => sum + bytes, 0);

type Group = readonly Pick<Candidate, 'id' | 'bytes' | 'cold'>[];
const singly = <File>(files: readonly File[]): [File][] => files.map((file) => [file]);
const isLarge = ({ cold, bytes }: Pick<Candidate, 'cold' | 'bytes'>) => cold || bytes >= PACK_SMALL;

/** Groups small files into packs by their date, since files of one time are usually read together. */
function groupForPacks(files: readonly Candidate[]): Candidate[][] {
  const groups: Candidate[][] = [];
  let size = Number.POSITIVE_INFINITY;
  for (const file of files.toSorted((a, b) => a.at - b.at)) {
    if (size + file.bytes > PACK_TARGET) {
      groups.push([]);
      size = 0;
    }
    groups.at(-1)?.push(file);
    size += file.bytes;
  }
  return groups;
}

export function createSteps(parts: StepParts) {
  const { storage, now, packs, store, moves, failures, choices, isStopped } = parts;
  const isOver = (): boolean => failures.isEnough || isStopped();

  function due() {
    const { groupHours, cacheHours, allMedia: all } = choices();
    return {
      delayMs: groupHours * HOUR_MS,
      cacheGraceMs: cacheHours * HOUR_MS,
      all,
      limit: LOOKED_AT,
    };
  }

  /**
   * Moves one group of files after the other. A group that fails is logged, and its files are tried last in the next
   * run. In the log, `reason` stands before the error, or the first file's id if there is no `reason`.
   */
  async function each(
    groups: readonly Group[],
    move: (group: Group) => Promise<void>,
    { why, reason }: { why?: string; reason?: string },
    isEnough = () => false,
  ): Promise<void> {
    for (const group of groups) {
      if (isOver() || isEnough()) return;
      const files = group.map(({ id }) => id);
      try {
        await move(group);
      } catch (error) {
        failures.note(why, reason ?? `${files[0]?.slice(0, 10)}…: `, error, { files });
      }
    }
  }

  const moving = (tally: Tally, options?: MoveOptions) => async (group: Group) => {
    for (const { id, bytes } of group) {
      const outcome = await moves.moveToCold(id, options);
      if (outcome === 'nothing') continue;
      failures.succeeded(id);
      tally.moved++;
      if (outcome === 'moved') tally.movedBytes += bytes;
      else tally.cacheDropped++;
    }
  };

  const packing = (tally: Tally, options?: { stays: boolean }) => async (group: Group) => {
    const packed = await packs.packFiles(
      group.map(({ id }) => id),
      options,
    );
    for (const { id, entry } of packed) {
      failures.succeeded(id);
      tally.movedBytes += entry.bytes;
    }
    tally.moved += packed.length;
    tally.packedFiles += packed.length;
  };

  /** Returns a function that tells whether the step has moved as many bytes as one run may. */
  function shareOf(tally: Tally): () => boolean {
    const began = tally.movedBytes;
    return () => tally.movedBytes - began >= PER_TICK_BYTES;
  }

  /**
   * Whether a group of small files is ready to be packed: it is large enough, or its oldest file has waited an hour for
   * others.
   */
  function isRipe(group: readonly Candidate[], isForced: boolean): boolean {
    const oldest = storage.index.get(group[0]?.id ?? '');
    if (isForced || sizeOf(group) >= PACK_TARGET || !oldest) return true;
    return oldest.at < now() - choices().groupHours * HOUR_MS - PACK_WAIT_MS;
  }

  return {
    /** Moves every file some hours after its upload. */
    async afterUpload(tally: Tally, isForced: boolean): Promise<void> {
      const candidates = failures.inOrder(storage.groupDriveCandidates(due()));
      const large = singly(candidates.filter(isLarge).slice(0, GROUP_PER_TICK_FILES));
      const why = 'перенос вложения группы не удался';
      await each(large, moving(tally, { memo: new Map() }), { why }, shareOf(tally));

      const groups = groupForPacks(candidates.filter((file) => !isLarge(file)));
      const last = groups.at(-1);
      if (last && !isRipe(last, isForced)) groups.pop();
      await each(groups.slice(0, PACKS_PER_TICK), packing(tally), PACK_FAILED);
    },

    /** Replaces packs in which most files have been deleted by smaller ones. */
    async repack(tally: Tally): Promise<void> {
      for (const packId of store.sparsePacks().slice(0, REPACK_PER_TICK)) {
        if (isOver()) return;
        try {
          if (await packs.repack(packId)) tally.repacked++;
        } catch (error) {
          failures.note(undefined, 'пересборка пачки: ', error, { isMove: false });
          return;
        }
      }
    },

    /** Moves the oldest files at once when the disk is nearly full. */
    async underPressure(tally: Tally): Promise<void> {
      const used = () => storage.totalBytes() / storage.maxBytes;
      if (isOver() || used() <= HIGH_WATER) return;
      const files = storage.groupDriveCandidates({ delayMs: 0, all: true, limit: LOOKED_AT });
      const cached = files.filter(({ cold }) => cold).slice(0, GROUP_PER_TICK_FILES);
      const ordered = failures.inOrder([...cached, ...files.filter(({ cold }) => !cold)]);
      const isFull = shareOf(tally);
      await each(
        singly(ordered),
        (group) => (group.every(isLarge) ? moving : packing)(tally)(group),
        { reason: 'диск полон, перенос: ' },
        () => used() <= LOW_WATER || isFull(),
      );
    },

    /** Moves files that nobody has read for as many days as the administrator has set. */
    async unread(tally: Tally): Promise<void> {
      const { days, minBytes } = choices();
      if (days === 0) return;
      const found = storage.coldCandidates({ olderThanMs: days * DAY_MS, minBytes, limit: LOOKED_AT });
      const files = singly(failures.inOrder(found).slice(0, PER_TICK_FILES));
      await each(files, moving(tally), { why: 'перенос не удался' }, shareOf(tally));
    },

    /** Called before a backup: files that are only on this disk are copied to the drive. They stay here as well. */
    async cover(tally: Tally): Promise<void> {
      const files = storage.groupDriveCandidates({ ...due(), delayMs: 0 });
      const alone = failures.inOrder(files.filter(({ cold }) => !cold));
      const [why, options] = ['копия вложения не удалась', { stays: true }];
      await each(singly(alone.filter(isLarge)), moving(tally, options), { why }, shareOf(tally));
      const groups = groupForPacks(alone.filter((file) => !isLarge(file)));
      await each(groups, packing(tally, options), PACK_FAILED);
    },

    pending(): number {
      const { days, minBytes } = choices();
      return days === 0 ? 0 : storage.countColdCandidates({ olderThanMs: days * DAY_MS, minBytes });
    },
    groupPending: (): number => storage.countDriveCandidates(due()),
  };
}

export type Steps = ReturnType<typeof createSteps>;
