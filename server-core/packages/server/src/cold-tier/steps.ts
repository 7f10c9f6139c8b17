/** The steps of a run: which files leave the local disk now, and for which reason. */
import { DAY_MS, HOUR_MS } from '@tarvesk/basics';
import type { MediaIndexEntry } from '../storage/index.ts';
import type { MediaStore } from '../store/index.ts';
import type { Failures } from './failures.ts';
import type { HaveMemo, Moves } from './move.ts';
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
  delayMs: (entry: MediaIndexEntry) => number;
  isStopped: () => boolean;
}

const shortOf = (id: string): string => `${id.slice(0, 10)}…: `;
const sizeOf = (files: readonly Candidate[]): number => files.reduce((sum, { bytes }) => sum + bytes, 0);

/** Neighbours in time are read together. */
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
  const { storage, now, packs, store, moves, failures, choices, delayMs, isStopped } = parts;
  const isOver = (): boolean => failures.isEnough || isStopped();

  const due = (limit = LOOKED_AT): Candidate[] =>
    storage.groupDriveCandidates({
      delayMsOf: delayMs,
      cacheGraceMs: choices().cacheHours * HOUR_MS,
      all: choices().allMedia,
      limit,
    });

  async function moveOne(
    { id, bytes }: Pick<Candidate, 'id' | 'bytes'>,
    tally: Tally,
    failed: (error: unknown) => void,
    options: { memo?: HaveMemo; stays?: boolean } = {},
  ): Promise<void> {
    try {
      const outcome = await moves.moveToCold(id, options);
      if (outcome === 'nothing') return;
      failures.succeeded(id);
      tally.moved++;
      if (outcome === 'moved') tally.movedBytes += bytes;
      else tally.cacheDropped++;
    } catch (error) {
      failed(error);
    }
  }

  async function packGroup(
    group: readonly Candidate[],
    tally: Tally,
    failed: (error: unknown) => void,
    stays = false,
  ): Promise<void> {
    try {
      const packed = await packs.packFiles(
        group.map(({ id }) => id),
        { stays },
      );
      for (const { id, entry } of packed) {
        failures.succeeded(id);
        tally.movedBytes += entry.bytes;
      }
      tally.moved += packed.length;
      tally.packedFiles += packed.length;
    } catch (error) {
      failed(error);
    }
  }

  const packFailed = (group: readonly Candidate[]) => (error: unknown) =>
    failures.note('пачка мелочи не уложилась', 'пачка: ', error, { files: group.map(({ id }) => id) });

  /** The last group waits until it is full, or its oldest file has waited an hour. */
  function isRipe(group: readonly Candidate[], isForced: boolean): boolean {
    const oldest = storage.index.get(group[0]?.id ?? '');
    if (isForced || sizeOf(group) >= PACK_TARGET || !oldest) return true;
    return oldest.at < now() - delayMs(oldest) - PACK_WAIT_MS;
  }

  return {
    /** Every file, some hours after its upload. */
    async afterUpload(tally: Tally, isForced: boolean): Promise<void> {
      const candidates = failures.inOrder(due());
      const memo: HaveMemo = new Map();
      const began = tally.movedBytes;
      const isLarge = ({ cold, bytes }: Candidate) => cold || bytes >= PACK_SMALL;
      for (const file of candidates.filter(isLarge).slice(0, GROUP_PER_TICK_FILES)) {
        if (isOver() || tally.movedBytes - began >= PER_TICK_BYTES) break;
        const failed = (error: unknown) =>
          failures.note('перенос вложения группы не удался', shortOf(file.id), error, { files: [file.id] });
        await moveOne(file, tally, failed, { memo });
      }
      const groups = groupForPacks(candidates.filter((file) => !isLarge(file)));
      const last = groups.at(-1);
      if (last && !isRipe(last, isForced)) groups.pop();
      for (const group of groups.slice(0, PACKS_PER_TICK)) {
        if (isOver()) return;
        await packGroup(group, tally, packFailed(group));
      }
    },

    /** Packs that are mostly files which are gone. */
    async repack(tally: Tally): Promise<void> {
      for (const packId of store.sparsePacks().slice(0, REPACK_PER_TICK)) {
        if (isOver()) return;
        try {
          if (await packs.repack(packId)) tally.repacked++;
        } catch (error) {
          failures.note('пересборка пачки не удалась', 'пересборка пачки: ', error, { isMove: false });
          return;
        }
      }
    },

    /** The disk is nearly full: the oldest files go at once. */
    async underPressure(tally: Tally): Promise<void> {
      const used = () => storage.totalBytes() / storage.maxBytes;
      if (isOver() || used() <= HIGH_WATER) return;
      const began = tally.movedBytes;
      const files = storage.groupDriveCandidates({ delayMsOf: () => 1, all: true, limit: LOOKED_AT });
      const cached = files.filter(({ cold }) => cold).slice(0, GROUP_PER_TICK_FILES);
      for (const file of failures.inOrder([...cached, ...files.filter(({ cold }) => !cold)])) {
        if (isOver() || used() <= LOW_WATER || tally.movedBytes - began >= PER_TICK_BYTES) return;
        const failed = (error: unknown) =>
          failures.note('диск полон', 'диск полон, перенос: ', error, { files: [file.id] });
        const isPacked = !file.cold && file.bytes < PACK_SMALL;
        await (isPacked ? packGroup([file], tally, failed) : moveOne(file, tally, failed));
      }
    },

    /** Files that nobody has read for the administrator's number of days. */
    async unread(tally: Tally): Promise<void> {
      const { days, minBytes } = choices();
      if (days === 0) return;
      const began = tally.movedBytes;
      const found = { olderThanMs: days * DAY_MS, minBytes, limit: LOOKED_AT };
      for (const file of failures.inOrder(storage.coldCandidates(found)).slice(0, PER_TICK_FILES)) {
        if (isOver() || tally.movedBytes - began >= PER_TICK_BYTES) return;
        const failed = (error: unknown) =>
          failures.note('перенос не удался', shortOf(file.id), error, { files: [file.id] });
        await moveOne(file, tally, failed);
      }
    },

    /** Before a backup: what is on this disk only gets a copy on the fleet, and stays here. */
    async cover(tally: Tally): Promise<void> {
      const files = storage.groupDriveCandidates({
        delayMsOf: () => 1,
        all: choices().allMedia,
        limit: LOOKED_AT,
      });
      const alone = failures.inOrder(files.filter(({ cold }) => !cold));
      for (const file of alone.filter(({ bytes }) => bytes >= PACK_SMALL)) {
        if (isOver() || tally.movedBytes >= PER_TICK_BYTES) return;
        const failed = (error: unknown) =>
          failures.note('копия вложения не удалась', shortOf(file.id), error, { files: [file.id] });
        await moveOne(file, tally, failed, { stays: true });
      }
      for (const group of groupForPacks(alone.filter(({ bytes }) => bytes < PACK_SMALL))) {
        if (isOver()) return;
        await packGroup(group, tally, packFailed(group), true);
      }
    },

    pending(): number {
      const { days, minBytes } = choices();
      return days === 0 ? 0 : storage.countColdCandidates({ olderThanMs: days * DAY_MS, minBytes });
    },
    groupPending: (): Promise<number> =>
      storage.countDriveCandidates({
        delayMsOf: delayMs,
        cacheGraceMs: choices().cacheHours * HOUR_MS,
        all: choices().allMedia,
      }),
  };
}

export type Steps = ReturnType<typeof createSteps>;
