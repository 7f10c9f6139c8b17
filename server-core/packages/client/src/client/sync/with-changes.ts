/** Joins the changes that two devices have made to one object at the same time. */
import { canonicalJson } from '@tarvesk/crypto';
import { type Fields, fieldsOf, isFields, nonEmpty } from '@tarvesk/wire';

const isSame = (a: unknown, b: unknown): boolean => canonicalJson(a) === canonicalJson(b);

/** The entries of a list by their ids, or by their content where they have none. Null when two of them are alike. */
function byName(list: unknown): Fields | null {
  if (!Array.isArray(list)) return null;
  // The "#" keeps the entries in order. Without it, JavaScript would put names that are numbers first.
  const named = list.map((entry) => [`#${nonEmpty(fieldsOf(entry).id) ?? canonicalJson(entry)}`, entry]);
  const entries: Fields = Object.fromEntries(named);
  return Object.keys(entries).length === list.length ? entries : null;
}

/** Applies the change from `before` to `after` to `stored`. What another device has changed there stays. */
export function withChanges(stored: unknown, before: unknown, after: unknown): unknown {
  if (isSame(before, after)) return stored;
  if (isSame(before, stored)) return after;
  const [theirs, ours] = [byName(stored), byName(after)];
  if (theirs && ours) return Object.values(joined(theirs, byName(before) ?? {}, ours));
  return isFields(stored) && isFields(after) ? joined(stored, fieldsOf(before), after) : after;
}

function joined(stored: Fields, before: Fields, after: Fields): Fields {
  const names = new Set([...Object.keys(stored), ...Object.keys(after)]);
  const members = [...names].map((name) => [name, withChanges(stored[name], before[name], after[name])]);
  return Object.fromEntries(members.filter(([, member]) => member !== undefined));
}

/**
 * Gives the `changes` that a caller wants to make to a record as he had `read` it. Where others have changed a list
 * until `now`, both changes are joined.
 */
export const changesSince = (now: object, read: object, changes: Fields): Fields =>
  Object.fromEntries(
    Object.entries(changes).map(([name, value]) => [
      name,
      name in read ? withChanges(fieldsOf(now)[name], fieldsOf(read)[name], value) : value,
    ]),
  );
