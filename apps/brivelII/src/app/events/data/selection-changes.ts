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
  changeSet: SelectionChangeSet,
): PendingContactUpdates[] {
  const changeLists: (SelectionChange[] | undefined)[] = Object.values(changeSet);
  const newUpdates = changeLists.flatMap((changes) => changes?.map(({ update }) => update) ?? []);
  if (!newUpdates.length) return [...pending];

  const isSamePerson = (other: PendingContactUpdates) =>
    other.contact.userAccountId === contact.userAccountId;
  const earlierUpdates = pending.find(isSamePerson)?.updates ?? [];
  const neededUpdates = earlierUpdates.filter(
    (earlier) => !newUpdates.some((newUpdate) => makesObsolete(newUpdate, earlier)),
  );
  const updates = [...neededUpdates, ...newUpdates].sort((a, b) => a.timeStamp - b.timeStamp);
  const entry = { contact, updates };
  if (!earlierUpdates.length) return [...pending, entry];
  return pending.map((other) => (isSamePerson(other) ? entry : other));
}

function makesObsolete(newUpdate: SelectionUpdate, earlierUpdate: SelectionUpdate): boolean {
  const isInSameEvent = newUpdate.eventFixtureId === earlierUpdate.eventFixtureId;
  const isSameAction = newUpdate.action === earlierUpdate.action;
  const isUndone = !!obsoleteActions[newUpdate.action]?.includes(earlierUpdate.action);
  return isInSameEvent && (isSameAction || isUndone);
}

/** The invited people of an event with all unsaved changes. */
export function withPendingChanges(
  users: readonly EventUser[],
  pending: readonly PendingContactUpdates[],
  eventFixtureId: number,
): EventUser[] {
  const updates = pending
    .flatMap((person) => person.updates)
    .filter((update) => update.eventFixtureId === eventFixtureId)
    .sort((a, b) => a.timeStamp - b.timeStamp);
  let updatedUsers = [...users];
  for (const update of updates) {
    updatedUsers = applyUpdate(updatedUsers, update);
  }
  return updatedUsers;
}

function applyUpdate(users: EventUser[], update: SelectionUpdate): EventUser[] {
  const { userAccountId, eventFixtureId, action } = update;
  if (action === 'removeFrom') return users.filter((user) => user.userAccountId !== userAccountId);

  const invitedUser = users.find((user) => user.userAccountId === userAccountId);
  // Removing somebody from the team must not invite them.
  if (!invitedUser && action === 'unselected') return users;

  const user = invitedUser ?? newEventUser(eventFixtureId, userAccountId);
  return replaceOrAddUser(users, { ...user, ...changedFields(update) });
}

/**
 * The other matches from which somebody has to be removed when they move to this one. Trainings are left out, because
 * there the selection says who was present.
 */
export function matchesToLeave<Selection extends { event: EventFixture }>(
  selections: readonly Selection[],
  { eventFixtureId }: EventFixture,
): Selection[] {
  return selections.filter(
    ({ event }) => event.eventFixtureId !== eventFixtureId && event.eventType === 'Fixture',
  );
}

function changedFields({ action, timeStamp, newPosition }: SelectionUpdate): Partial<EventUser> {
  switch (action) {
    case 'selected':
      return { selected: timeStamp, draftSelection: -1 };
    case 'unselected':
      return { selected: -1, draftSelection: -1 };
    case 'makeAvailable':
      return { responseType: 'Yes' };
    case 'positionChange':
      return { position: newPosition };
    default:
      return {};
  }
}
