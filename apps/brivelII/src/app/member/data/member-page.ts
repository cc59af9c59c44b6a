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
import type { Age, Contact, ContactAddress, ContactLabel } from '@common/wire/contacts';
import type { EventFixture } from '@common/wire/events';
import type { DateTime } from 'luxon';

/** Whether a member will take part in the season. It is "-1" if they haven't answered. */
export type OptInStatus = 'true' | 'false' | '-1';
type Seasons = Partial<Pick<ContactAddress, 'requireOptInSeasonId' | 'optedOutSeasonId'>>;

export function seasonOptInStatus(address: Seasons | undefined, season: number): OptInStatus {
  if (!season) return '-1';
  if (address?.requireOptInSeasonId === season) return 'true';
  return address?.optedOutSeasonId === season ? 'false' : '-1';
}

/** The fields of the member's address that store this answer. */
export function seasonFields(status: OptInStatus, season: number): Required<Seasons> {
  return {
    requireOptInSeasonId: status === 'true' ? season : 0,
    optedOutSeasonId: status === 'false' ? season : 0,
  };
}

/**
 * The period for which replies are shown: about three and a half weeks before and after now, from a Friday to a Friday.
 */
export function availabilityWindow(now: DateTime): { from: number; to: number } {
  const monday = now.startOf('week');
  return {
    from: monday.minus({ days: 24 }).toMillis(),
    to: monday.plus({ days: 5 + 21 }).toMillis(),
  };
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
  { addressLabels }: Pick<Contact, 'addressLabels'>,
  labels: readonly ContactLabel[],
): Availability {
  const byId = labelsById(labels);
  const places = addressLabels.filter(isLive);
  const mine = places.map(({ contactLabelId }) => contactLabelId);
  /** Whether the member is only a guardian on the event's teams. Then they aren't asked for a reply. */
  const isGuardian = ({ contactLabelIds }: EventFixture) => {
    const here = places.filter(({ contactLabelId }) => contactLabelIds.includes(contactLabelId));
    return (
      here.length > 0 &&
      here.every(({ clubRole }) => clubRole.name === 'Guardian' && !clubRole.isPlayer && !clubRole.isManager)
    );
  };
  const group = (kind: EventFixture['eventType'], teamOf: (event: EventFixture) => number | undefined) => {
    const groups = new Map<number | undefined, TeamEvents>();
    for (const event of events) {
      if (event.eventType !== kind || !isExistingEvent(event) || isGuardian(event)) continue;
      const id = teamOf(event);
      const known = groups.get(id);
      if (known) {
        known.events.push(event);
      } else {
        groups.set(id, { team: byId.get(id ?? 0), events: [event] });
      }
    }
    for (const one of groups.values()) {
      one.events.sort((a, b) => a.startDate - b.startDate);
    }
    return [...groups.values()];
  };
  return {
    fixturesByTeam: group('Fixture', ({ contactLabelIds }) => contactLabelIds[0]),
    trainingByTeam: group('Training', ({ contactLabelIds }) =>
      mine.find((id) => contactLabelIds.includes(id)),
    ),
  };
}

/** The people who can get an email for this member, in order of preference. For a child, the guardians come first. */
export function mailRecipients(
  contact: Contact,
  find: (userAccountId: number) => Contact | undefined,
): Contact[] {
  const guardians = guardianIdsOf(contact, contact.addressBookId).flatMap((id) => find(id) ?? []);
  return isAdultMember(contact) ? [contact, ...guardians] : [...guardians, contact];
}

/** The children who would have no guardian left if this member was deleted. */
export function leftAlone(contact: Contact, find: (userAccountId: number) => Contact | undefined): Contact[] {
  return dependantIdsOf(contact, contact.addressBookId)
    .flatMap((id) => find(id) ?? [])
    .filter((child) => {
      const others = guardianIdsOf(child, contact.addressBookId).filter(
        (id) => id !== contact.userAccountId && !isGone(find(id)),
      );
      return !isDeletedMember(child) && !others.length;
    });
}

const isGone = (member: Contact | undefined) => !!member && isDeletedMember(member);

/** The guardians who were only in the club because of this child. */
export function leftWithoutChildren(
  { userAccountId, guardians, addressBookId }: Contact,
  find: (userAccountId: number) => Contact | undefined,
): Contact[] {
  return relativeIds(guardians, addressBookId)
    .flatMap((id) => find(id) ?? [])
    .filter((guardian) => {
      const others = relativeIds(guardian.dependants, addressBookId)
        .filter((id) => id !== userAccountId)
        .flatMap((id) => find(id) ?? []);
      const isOnlyGuardian = guardian.addressLabels.every(
        (place) => !isLive(place) || place.clubRole.name === 'Guardian',
      );
      const stays = isDeletedMember(guardian) || isOfficer(guardian);
      return !stays && isOnlyGuardian && others.every(isDeletedMember);
    });
}

/** Combines the notes of two people who have edited them at the same time, so that nothing is lost. */
export function joinNotes(read: string, written: string, latest: string): string {
  if (latest === read || latest === written) return written;
  const added = written.startsWith(read) ? written.slice(read.length) : written;
  return [latest, added.trim()].filter(Boolean).join('\n');
}

export const isMinor = (age: Age): boolean => age !== 'Unknown' && age < 18;
