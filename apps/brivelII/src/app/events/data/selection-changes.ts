import type {
  SelectionChange,
  SelectionChangeSet,
  SelectionUpdate,
} from '@app/shared/data/selection-changes';
import type { Contact } from '@common/wire/contacts';
import type { EventFixture, EventUser } from '@common/wire/events';
import { newEventUser, replaceOrAddUser } from './invited';

/** The changes of one person's places in events that have yet to be saved. */
export interface PendingContactUpdates {
  contact: Contact;
  updates: SelectionUpdate[];
}

/**
 * The unsaved changes that aren't needed any more after an action. For example, a new position is pointless once the
 * player is removed.
 */
const obsoleteActions: Partial<Record<SelectionUpdate['action'], SelectionUpdate['action'][]>> = {
  unselected: ['selected', 'positionChange'],
  removeFrom: ['selected', 'positionChange', 'added', 'makeAvailable'],
};

/**
 * Adds a person's new changes to those that have yet to be saved. A new position replaces an earlier one in the same
 * event.
 */
export function addPendingChanges(
  pending: readonly PendingContactUpdates[],
  contact: Contact,
  set: SelectionChangeSet,
): PendingContactUpdates[] {
  const lists: (SelectionChange[] | undefined)[] = Object.values(set);
  const added = lists.flatMap((changes) => changes?.map(({ update }) => update) ?? []);
  if (!added.length) return [...pending];

  const isSame = (one: PendingContactUpdates) => one.contact.userAccountId === contact.userAccountId;
  const before = pending.find(isSame)?.updates ?? [];
  const isReplaced = (update: SelectionUpdate) =>
    added.some(
      ({ action, eventFixtureId }) =>
        eventFixtureId === update.eventFixtureId &&
        [action, ...(obsoleteActions[action] ?? [])].includes(update.action),
    );
  const updates = [...before.filter((update) => !isReplaced(update)), ...added].sort(
    (a, b) => a.timeStamp - b.timeStamp,
  );
  const entry = { contact, updates };
  return before.length ? pending.map((one) => (isSame(one) ? entry : one)) : [...pending, entry];
}

/** The invited people of an event with all unsaved changes. */
export function withPendingChanges(
  users: readonly EventUser[],
  pending: readonly PendingContactUpdates[],
  eventFixtureId: number,
): EventUser[] {
  const updates = pending
    .flatMap((one) => one.updates)
    .filter((update) => update.eventFixtureId === eventFixtureId)
    .sort((a, b) => a.timeStamp - b.timeStamp);
  return updates.reduce<EventUser[]>(
    (before, update) => {
      const { userAccountId, action } = update;
      if (action === 'removeFrom') return before.filter((user) => user.userAccountId !== userAccountId);
      const known = before.find((user) => user.userAccountId === userAccountId);
      // Removing somebody from the team must not invite them.
      if (!known && action === 'unselected') return before;
      return replaceOrAddUser(before, {
        ...(known ?? newEventUser(eventFixtureId, userAccountId)),
        ...changedFields(update),
      });
    },
    [...users],
  );
}

/**
 * The other matches from which somebody has to be removed when they move to this one. Trainings are left out, because
 * there the selection says who was present.
 */
export const otherMatches = <Place extends { event: EventFixture }>(
  places: readonly Place[],
  { eventFixtureId }: EventFixture,
): Place[] =>
  places.filter(({ event }) => event.eventFixtureId !== eventFixtureId && event.eventType === 'Fixture');

function changedFields({ action, timeStamp, newPosition }: SelectionUpdate): Partial<EventUser> {
  if (action === 'selected') return { selected: timeStamp, draftSelection: -1 };
  if (action === 'unselected') return { selected: -1, draftSelection: -1 };
  if (action === 'makeAvailable') return { responseType: 'Yes' };
  return action === 'positionChange' ? { position: newPosition } : {};
}
