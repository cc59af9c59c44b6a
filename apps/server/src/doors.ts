import { insist, type Named, type Session } from './handlers';

/** Who may, and what others are told. */
type Right<Kept> = readonly [may: (session: Session, record: Kept) => unknown, refusal: string];

/** A record with all that lies in it, to read and not to change. What has methods is no record. */
export type Seen<Kept> = Kept extends string | number | boolean | null | undefined
  ? Kept
  : Kept extends (infer One)[]
    ? Seen<One>[]
    : Extract<Kept[keyof Kept], (...given: never) => unknown> extends never
      ? { readonly [Name in keyof Kept]: Seen<Kept[Name]> }
      : Kept;

/**
 * The only way from an id in a request to its record: within the club, and with the right that the handler names. Who may
 * not `see` it isn't told that it is there.
 *
 *     const { roles } = member(session, targetUserId, 'decide');
 */
export const door =
  <Kept extends object, Name extends string = never>(
    kind: string,
    find: (session: Session, id: number) => Kept | undefined,
    sees: (session: Session, record: NoInfer<Kept>) => unknown,
    rights = {} as Record<Name, Right<NoInfer<Kept>>>,
  ) =>
  <Wish extends Name | 'see'>(session: Session, named: Named | number | undefined, right: Wish) => {
    const record = find(session, Number(named));
    insist(record && sees(session, record), `There is no such ${kind}`);
    if (right !== 'see') insist(rights[right as Name][0](session, record), rights[right as Name][1]);
    return record as Wish extends 'see' ? Seen<Kept> : Kept;
  };

/** -1 stands for a record that isn't there yet. */
export const isNone = (named: Named | number | undefined): boolean => Number(named ?? -1) < 1;

/** For lists that were narrowed to what the person may see before. Who names 0 doesn't mean a record without an id. */
export const isIt = (named: Named | number | undefined, id: number): boolean =>
  id > 0 && Number(named) === id;

/** The same for many at once. */
export function anyOf(named: readonly (Named | number)[] = []): (id: number) => boolean {
  const ids = new Set(named.map(Number));
  return (id) => ids.has(id);
}

/** In a list that grows, whether this came after the last one that a device has. */
export const isAfter = (named: Named | undefined, id: number): boolean => id > Number(named ?? 0);
