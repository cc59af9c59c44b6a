import { refuseUnless, type Session, type UntrustedId } from './handlers';

/** A check whether the person has a certain right to a record, and the message if they don’t have it. */
type Right<Kept> = readonly [may: (session: Session, record: Kept) => unknown, refusal: string];

/**
 * The type of a record that can’t be changed, not even the records and lists within it. Objects with methods keep their
 * type.
 */
export type DeepReadonly<Kept> = Kept extends string | number | boolean | null | undefined
  ? Kept
  : Kept extends (infer One)[]
    ? DeepReadonly<One>[]
    : Extract<Kept[keyof Kept], (...given: never) => unknown> extends never
      ? { readonly [Name in keyof Kept]: DeepReadonly<Kept[Name]> }
      : Kept;

/**
 * Creates a “door”: a function that finds the record for an id in a request. The door checks that the record belongs to
 * the club, and that the person has the right that the handler names. People who may not `see` the record get the same
 * answer as if the record didn’t exist.
 *
 *     const { roles } = member(session, targetUserId, 'manage');
 */
export const defineRecordAccess =
  <Kept extends object, Name extends string = never>(
    kind: string,
    findRecord: (session: Session, id: number) => Kept | undefined,
    canSee: (session: Session, record: NoInfer<Kept>) => unknown,
    rights = {} as Record<Name, Right<NoInfer<Kept>>>,
  ) =>
  <Wish extends Name | 'see'>(
    session: Session,
    requestedId: UntrustedId | number | undefined,
    right: Wish,
  ) => {
    const record = findRecord(session, Number(requestedId));
    refuseUnless(record && canSee(session, record), `We can’t find this ${kind}`);
    if (right !== 'see') {
      const [hasRight, refusal] = rights[right as Name];
      refuseUnless(hasRight(session, record), refusal);
    }
    return record as Wish extends 'see' ? DeepReadonly<Kept> : Kept;
  };

/** Whether a request is about a new record, which has no id yet. The app sends -1 then. */
export const isMissingId = (requestedId: UntrustedId | number | undefined): boolean =>
  Number(requestedId ?? -1) < 1;

/**
 * Compares an id from a request with the id of a record. Use this function only to search in records that the person may
 * see. An id of 0 never matches.
 */
export const matchesId = (requestedId: UntrustedId | number | undefined, id: number): boolean =>
  id > 0 && Number(requestedId) === id;

/** Like `matchesId`, for several ids at once. */
export function matchesAnyId(requestedIds: readonly (UntrustedId | number)[] = []): (id: number) => boolean {
  const ids = new Set(requestedIds.map(Number));
  return (id) => ids.has(id);
}

/** Whether a record is newer than all those that the device already has. */
export const isNewerId = (latestKnownId: UntrustedId | undefined, id: number): boolean =>
  id > Number(latestKnownId ?? 0);
