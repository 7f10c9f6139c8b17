/** Puts the features of a folder together into one part of the client. */
import type { Areas, Client } from './types/client.ts';

type Part = (client: Client) => object;
/** A type with the members of every type in the union. */
type Joined<Union> = (Union extends unknown ? (member: Union) => void : never) extends (
  member: infer All,
) => void
  ? All
  : never;

/** Adds members to an object that already has those of other features. */
export function provide(target: object, members: object): void {
  const taken = Object.keys(members).find((name) => name in target);
  if (taken) throw new Error(`Two features provide "${taken}"`);
  Object.assign(target, members);
}

/**
 * Makes one feature of several. What the `open` ones return becomes members of the client itself. What the `inner` ones
 * return stands under the area's name, where other areas find it: `c.name`. An `open` feature may add to that too.
 */
export const area =
  <Name extends keyof Areas, Open extends Part = never, Inner extends Part = never>(
    name: Name,
    { open = [], inner = [] }: { open?: readonly Open[]; inner?: readonly Inner[] },
  ) =>
  (client: Client) => {
    const members = {};
    const offered = {};
    for (const feature of open) {
      const { [name]: ofArea = {}, ...own }: { [K in Name]?: object } = feature(client);
      provide(members, own);
      provide(offered, ofArea);
    }
    for (const feature of inner) provide(offered, feature(client));
    return { ...members, [name]: offered } as Joined<ReturnType<Open>> &
      Record<Name, Joined<ReturnType<Inner>>>;
  };
