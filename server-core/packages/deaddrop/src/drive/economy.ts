/** How many copies a chunk gets, and how long an absent drive stays listed: set by the network's wallet service. */
import { type Fields, MINUTE_MS } from '@tarvesk/basics';
import { type SmallFile, smallFile } from './records/small-file.ts';
import type { Log } from './types.ts';

const MAX_RF = 10;

export interface EconomyNeeds {
  path: string;
  rf: number;
  offlineMs: number;
  log: Log;
  /** Called after a change. `rfChanged`: the number of copies has changed. */
  changed: (rfChanged: boolean) => void;
}

const rfOf = (value: unknown): number | undefined =>
  Number(value) >= 1 ? Math.min(MAX_RF, Math.trunc(Number(value))) : undefined;

const offlineMsOf = (seconds: unknown): number | undefined =>
  Number(seconds) > 0 ? Math.max(MINUTE_MS, Number(seconds) * 1000) : undefined;

export class Economy {
  rf: number;
  offlineMs: number;
  readonly #needs: EconomyNeeds;
  readonly #file: SmallFile;

  constructor(needs: EconomyNeeds) {
    this.#needs = needs;
    this.#file = smallFile(needs.path, needs.log, '[drive] econ не записан');
    this.rf = Math.max(1, Math.trunc(needs.rf) || 1);
    this.offlineMs = needs.offlineMs;
    const saved = this.#file.read();
    if (!saved) return;
    this.rf = rfOf(saved.rf) ?? this.rf;
    this.offlineMs = offlineMsOf(saved.offlineSec) ?? this.offlineMs;
    needs.log(`[drive] econ из кэша: rf=${this.rf}, окно офлайна ${this.#minutes()} мин`);
  }

  apply(document: Fields): void {
    const rf = rfOf(document.rf) ?? this.rf;
    const offlineMs = offlineMsOf(document.offlineSec) ?? this.offlineMs;
    const [isOtherRf, isOtherTime] = [rf !== this.rf, offlineMs !== this.offlineMs];
    if (!isOtherRf && !isOtherTime) return;
    this.rf = rf;
    this.offlineMs = offlineMs;
    this.#file.write({ rf, offlineSec: Math.round(offlineMs / 1000) });
    const { log, changed } = this.#needs;
    if (isOtherRf) log(`[drive] rf → ${rf} (из админки Банка); запускаю перестроение немедленно`);
    if (isOtherTime) log(`[drive] окно показа офлайн-драйвов → ${this.#minutes()} мин (из админки Банка)`);
    changed(isOtherRf);
  }

  #minutes = (): number => Math.round(this.offlineMs / MINUTE_MS);
}
