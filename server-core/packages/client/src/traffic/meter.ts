/** Counts the bytes that this app sent and received, by category and local calendar day. */
import { type Fields, fieldsOf, isFields, numberOr } from '@tarvesk/wire';
import { attempt } from '../util/attempt.ts';
import { alarm } from '../util/timers.ts';

export const TRAFFIC_CATS = ['app', 'image', 'video', 'audio', 'file', 'call', 'vpn', 'drive'] as const;
export type TrafficCat = (typeof TRAFFIC_CATS)[number];

interface Traffic {
  rx: number;
  tx: number;
}

type DayCounts = Record<string, Traffic>;
type CatTable<T> = Record<TrafficCat, T>;

interface TrafficDay {
  day: string;
  cats: CatTable<number>;
  total: number;
  detail: CatTable<Traffic>;
}

const PERIODS = ['today', 'week', 'month', 'total'] as const;
type Period = (typeof PERIODS)[number];

interface TrafficSummary extends Record<Period, CatTable<Traffic>> {
  sums: Record<Period, Traffic & { total: number }>;
  series: TrafficDay[];
  cats: readonly TrafficCat[];
  since: string | null;
}

const FLUSH_MS = 2000;
const MAX_DAYS = 400;

const two = (value: number): string => String(value).padStart(2, '0');
const localDay = (date: Date): string =>
  `${date.getFullYear()}-${two(date.getMonth() + 1)}-${two(date.getDate())}`;

export const trafficDayKey = (ts = Date.now()): string => localDay(new Date(ts));

/** The date so many days ago. Calendar days are counted, since a day with a clock change is not 24 hours long. */
function daysBefore(ts: number, days: number): string {
  const date = new Date(ts);
  return localDay(new Date(date.getFullYear(), date.getMonth(), date.getDate() - days, 12));
}

const knownCat = (cat: string): TrafficCat => TRAFFIC_CATS.find((known) => known === cat) ?? 'app';
const count = (value: unknown): number => Math.max(0, Math.round(numberOr(value, 0)));
const emptyTable = (): CatTable<Traffic> =>
  Object.fromEntries(TRAFFIC_CATS.map((cat) => [cat, { rx: 0, tx: 0 }])) as CatTable<Traffic>;

function addTo(total: Traffic, { rx, tx }: Traffic): void {
  total.rx += rx;
  total.tx += tx;
}

function readDays(saved: unknown): Record<string, DayCounts> {
  const days: Record<string, DayCounts> = {};
  for (const [day, cats] of Object.entries(fieldsOf(saved))) {
    days[day] = Object.fromEntries(
      Object.entries(fieldsOf(cats)).map(([cat, counts]) => {
        const { rx, tx } = fieldsOf(counts);
        return [cat, { rx: count(rx), tx: count(tx) }];
      }),
    );
  }
  return days;
}

export class TrafficMeter {
  days: Record<string, DayCounts> = {};
  /** The bytes since this object was made. They are not saved. */
  readonly session: Traffic = { rx: 0, tx: 0 };
  /** The host's function that saves `toJSON()`. */
  onChange?: (meter: TrafficMeter) => unknown;
  #changed = false;
  readonly #timer = alarm();

  add(cat: string, rx = 0, tx = 0, ts = Date.now()): void {
    const counts = { rx: count(rx), tx: count(tx) };
    if (!counts.rx && !counts.tx) return;
    addTo(this.session, counts);
    this.#addDay(trafficDayKey(ts), knownCat(cat), counts);
    this.#changed = true;
    this.#timer.set(FLUSH_MS, () => this.flush());
  }

  #addDay(day: string, cat: string, counts: Traffic): void {
    this.days[day] ??= {};
    this.days[day][cat] ??= { rx: 0, tx: 0 };
    addTo(this.days[day][cat], counts);
  }

  /** Has the host save the counts at once. To be called before the app goes to the background or quits. */
  flush(): void {
    this.#timer.stop();
    if (!this.#changed) return;
    this.#changed = false;
    for (const day of Object.keys(this.days).sort().slice(0, -MAX_DAYS)) delete this.days[day];
    // The counts are kept here. If the host could not save them, it gets them with the next change.
    void attempt(() => this.onChange?.(this));
  }

  load(saved: Fields | null | undefined): void {
    if (isFields(saved?.days)) this.days = readDays(saved.days);
  }

  /** Adds saved counts to the present ones. The host may have read them only after the first requests. */
  merge(saved: Fields | null | undefined): void {
    for (const [day, cats] of Object.entries(readDays(saved?.days))) {
      for (const [cat, counts] of Object.entries(cats)) this.#addDay(day, cat, counts);
    }
  }

  toJSON(): { v: 1; days: Record<string, DayCounts> } {
    return { v: 1, days: this.days };
  }

  reset(): void {
    this.days = {};
    this.#changed = true;
    this.flush();
  }

  summary(now = Date.now(), daysBack = 30): TrafficSummary {
    const from: Record<Period, string> = {
      today: trafficDayKey(now),
      week: daysBefore(now, 6),
      month: daysBefore(now, 29),
      total: '',
    };
    const tables = { today: emptyTable(), week: emptyTable(), month: emptyTable(), total: emptyTable() };
    for (const [day, cats] of Object.entries(this.days)) {
      for (const period of PERIODS) {
        if (day < from[period]) continue;
        for (const cat of TRAFFIC_CATS) addTo(tables[period][cat], cats[cat] ?? { rx: 0, tx: 0 });
      }
    }
    return {
      ...tables,
      sums: {
        today: sum(tables.today),
        week: sum(tables.week),
        month: sum(tables.month),
        total: sum(tables.total),
      },
      series: Array.from({ length: daysBack }, (_, i) => this.#day(daysBefore(now, daysBack - 1 - i))),
      cats: TRAFFIC_CATS,
      since: Object.keys(this.days).sort()[0] ?? null,
    };
  }

  #day(day: string): TrafficDay {
    const detail = emptyTable();
    for (const cat of TRAFFIC_CATS) addTo(detail[cat], this.days[day]?.[cat] ?? { rx: 0, tx: 0 });
    const cats = Object.fromEntries(
      TRAFFIC_CATS.map((cat) => [cat, detail[cat].rx + detail[cat].tx]),
    ) as CatTable<number>;
    return { day, cats, total: sum(detail).total, detail };
  }
}

function sum(table: CatTable<Traffic>): Traffic & { total: number } {
  const total = { rx: 0, tx: 0 };
  for (const cat of TRAFFIC_CATS) addTo(total, table[cat]);
  return { ...total, total: total.rx + total.tx };
}
