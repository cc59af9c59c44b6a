import { isExistingEvent } from '@common/events';
import {
  dependantIdsOf,
  guardianIdsOf,
  isAdultMember,
  isDeletedMember,
  isLive,
  labelsById,
  relativeIds,
} from '@common/members';
import { isOfficer } from '@common/rights';
import type { AddressLabel, Contact, ContactAddress, ContactLabel } from '@common/wire/contacts';
import type { EventFixture } from '@common/wire/events';
import type { DateTime } from 'luxon';

/** Whether a member will take part in the season. It is "-1" if they haven't answered. */
export type OptInStatus = 'true' | 'false' | '-1';
type SeasonAnswerFields = Partial<Pick<ContactAddress, 'requireOptInSeasonId' | 'optedOutSeasonId'>>;

const UNANSWERED = '-1';

export function seasonOptInStatus(address: SeasonAnswerFields | undefined, seasonId: number): OptInStatus {
  if (!seasonId) return UNANSWERED;
  if (address?.requireOptInSeasonId === seasonId) return 'true';
  if (address?.optedOutSeasonId === seasonId) return 'false';
  return UNANSWERED;
}

/** The fields of a member's address that store whether they will take part in a season. */
export function seasonAnswerFields(status: OptInStatus, seasonId: number): Required<SeasonAnswerFields> {
  return {
    requireOptInSeasonId: status === 'true' ? seasonId : 0,
    optedOutSeasonId: status === 'false' ? seasonId : 0,
  };
}

/**
 * The period for which replies are shown: about three and a half weeks before and after now, from a Friday to a Friday.
 */
export function availabilityWindow(now: DateTime): { from: number; to: number } {
  const monday = now.startOf('week');
  const firstFriday = monday.minus({ days: 24 });
  const endOfLastFriday = monday.plus({ days: 26 });
  return { from: firstFriday.toMillis(), to: endOfLastFriday.toMillis() };
}

export interface TeamEvents {
  /** Undefined if the member's team is unknown. */
  team?: ContactLabel;
  events: EventFixture[];
}

export interface Availability {
  fixturesByTeam: TeamEvents[];
  trainingByTeam: TeamEvents[];
}

/** A member's matches and trainings, grouped by team and sorted by time. */
export function availabilityByTeam(
  events: readonly EventFixture[],
  member: Pick<Contact, 'addressLabels'>,
  labels: readonly ContactLabel[],
): Availability {
  const memberTeams = member.addressLabels.filter(isLive);
  const memberTeamIds = memberTeams.map(({ contactLabelId }) => contactLabelId);
  const memberEvents = events.filter(
    (event) => isExistingEvent(event) && !isOnlyGuardianAt(event, memberTeams),
  );
  const matches = memberEvents.filter(({ eventType }) => eventType === 'Fixture');
  const trainings = memberEvents.filter(({ eventType }) => eventType === 'Training');
  return {
    fixturesByTeam: groupByTeam(matches, labels, ({ contactLabelIds }) => contactLabelIds[0]),
    trainingByTeam: groupByTeam(trainings, labels, ({ contactLabelIds }) =>
      memberTeamIds.find((id) => contactLabelIds.includes(id)),
    ),
  };
}

/** Whether the member is only a guardian on the event's teams. Guardians aren't asked for a reply. */
function isOnlyGuardianAt({ contactLabelIds }: EventFixture, memberTeams: readonly AddressLabel[]): boolean {
  const teamsAtEvent = memberTeams.filter(({ contactLabelId }) => contactLabelIds.includes(contactLabelId));
  const isGuardianOnly = ({ clubRole }: AddressLabel) =>
    clubRole.name === 'Guardian' && !clubRole.isPlayer && !clubRole.isManager;
  return teamsAtEvent.length > 0 && teamsAtEvent.every(isGuardianOnly);
}

/** Groups events by the team whose id `teamIdOf` returns, and sorts each group by time. */
function groupByTeam(
  events: readonly EventFixture[],
  labels: readonly ContactLabel[],
  teamIdOf: (event: EventFixture) => number | undefined,
): TeamEvents[] {
  const teamsById = labelsById(labels);
  const groups = new Map<number | undefined, TeamEvents>();
  for (const event of events) {
    const teamId = teamIdOf(event);
    const group = groups.get(teamId) ?? { team: teamsById.get(teamId ?? 0), events: [] };
    group.events.push(event);
    groups.set(teamId, group);
  }
  for (const group of groups.values()) {
    group.events.sort((a, b) => a.startDate - b.startDate);
  }
  return [...groups.values()];
}

/** The people who can get an email for this member, in order of preference. For a child, the guardians come first. */
export function emailRecipientsFor(
  member: Contact,
  findContact: (userAccountId: number) => Contact | undefined,
): Contact[] {
  const guardianIds = guardianIdsOf(member, member.addressBookId);
  const guardians = guardianIds.flatMap((id) => findContact(id) ?? []);
  return isAdultMember(member) ? [member, ...guardians] : [...guardians, member];
}

/** The children who would have no guardian left if this guardian was deleted. */
export function childrenWithoutOtherGuardian(
  guardian: Contact,
  findContact: (userAccountId: number) => Contact | undefined,
): Contact[] {
  const { userAccountId, addressBookId } = guardian;
  const hasOtherGuardian = (child: Contact) =>
    guardianIdsOf(child, addressBookId).some(
      (id) => id !== userAccountId && !isKnownToBeDeleted(findContact(id)),
    );
  return dependantIdsOf(guardian, addressBookId)
    .flatMap((id) => findContact(id) ?? [])
    .filter((child) => !isDeletedMember(child) && !hasOtherGuardian(child));
}

const isKnownToBeDeleted = (member: Contact | undefined) => !!member && isDeletedMember(member);

/** The guardians who were only in the club because of this child. */
export function guardiansWithoutOtherChildren(
  child: Contact,
  findContact: (userAccountId: number) => Contact | undefined,
): Contact[] {
  const { addressBookId } = child;
  const hasOtherChildren = (guardian: Contact) =>
    relativeIds(guardian.dependants, addressBookId)
      .filter((id) => id !== child.userAccountId)
      .flatMap((id) => findContact(id) ?? [])
      .some((otherChild) => !isDeletedMember(otherChild));
  const hasOtherRole = (guardian: Contact) =>
    isOfficer(guardian) ||
    guardian.addressLabels.some((place) => isLive(place) && place.clubRole.name !== 'Guardian');
  return relativeIds(child.guardians, addressBookId)
    .flatMap((id) => findContact(id) ?? [])
    .filter(
      (guardian) => !isDeletedMember(guardian) && !hasOtherRole(guardian) && !hasOtherChildren(guardian),
    );
}

/** Combines the notes of two people who have edited them at the same time, so that nothing is lost. */
export function mergeNotes(originalNotes: string, editedNotes: string, latestNotes: string): string {
  const isChangedByOthers = latestNotes !== originalNotes && latestNotes !== editedNotes;
  if (!isChangedByOthers) return editedNotes;

  const isOnlyExtended = editedNotes.startsWith(originalNotes);
  const addedText = isOnlyExtended ? editedNotes.slice(originalNotes.length) : editedNotes;
  return [latestNotes, addedText.trim()].filter(Boolean).join('\n');
}
