/** Binds a sealed object to its place: whoever carries it could otherwise show it somewhere else. */
import { type Fields, fieldsOf } from '@tarvesk/wire';

/** What an object belongs to, such as `{ to, room }`; an empty text says "none". */
export type Place = Readonly<Record<string, string | number>>;

export const boundTo = <Inner extends object>(inner: Inner, place: Place) => ({ ...inner, ctx: place });

/** The first part of the place that the object itself denies. Objects of older clients name none, and deny nothing. */
export function misplaced({ ctx }: Fields, place: Place): string | null {
  const bound = fieldsOf(ctx);
  return Object.keys(place).find((part) => part in bound && bound[part] !== place[part]) ?? null;
}
