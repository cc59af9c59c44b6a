import { refuseUnless, type Session, type UntrustedId } from './handlers';

/** Who may, and what others are told. */
type Right<Kept> = readonly [may: (session: Session, record: Kept) => unknown, refusal: string];

/** A record with all that lies in it, to read and not to change. What has methods is no record. */
export type DeepReadonly<Kept> = Kept extends string | number | boolean | null | undefined
  ? Kept
  : Kept extends (infer One)[]
    ? DeepReadonly<One>[]
    : Extract<Kept[keyof Kept], (...given: never) => unknown> extends never
      ? { readonly [Name in keyof Kept]: DeepReadonly<Kept[Name]> }
      : Kept;

/**
 * The only way from an id in a request to its record: within the club, and with the right that the handler names. Who may
 * not `see` it isn't told that it is there.
 *
 *     const { roles } = member(session, targetUserId, 'decide');
 */
export const defineRecordAccess =
  <Kept extends object, Name extends string = never>(
    kind: string,
    find: (session: Session, id: number) => Kept | undefined,
    sees: (session: Session, record: NoInfer<Kept>) => unknown,
    rights = {} as Record<Name, Right<NoInfer<Kept>>>,
  ) =>
  <Wish extends Name | 'see'>(session: Session, named: UntrustedId | number | undefined, right: Wish) => {
    const record = find(session, Number(named));
    refuseUnless(record && sees(session, record), `There is no such ${kind}`);
    if (right !== 'see') {
      refuseUnless(rights[right as Name][0](session, record), rights[right as Name][1]);
    }
    return record as Wish extends 'see' ? DeepReadonly<Kept> : Kept;
  };

/** -1 stands for a record that isn't there yet. */
export const isMissingId = (named: UntrustedId | number | undefined): boolean => Number(named ?? -1) < 1;

/** For lists that were narrowed to what the person may see before. Who names 0 doesn't mean a record without an id. */
export const matchesId = (named: UntrustedId | number | undefined, id: number): boolean =>
  id > 0 && Number(named) === id;

/** The same for many at once. */
export function matchesAnyId(named: readonly (UntrustedId | number)[] = []): (id: number) => boolean {
  const ids = new Set(named.map(Number));
  return (id) => ids.has(id);
}

/** In a list that grows, whether this came after the last one that a device has. */
export const isAfter = (named: UntrustedId | undefined, id: number): boolean => id > Number(named ?? 0);
