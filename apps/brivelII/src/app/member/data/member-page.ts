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

/** Whether a member takes part in the season that the club asks about; "-1" without an answer. */
export type OptInStatus = 'true' | 'false' | '-1';
type Seasons = Partial<Pick<ContactAddress, 'requireOptInSeasonId' | 'optedOutSeasonId'>>;

export function seasonOptInStatus(address: Seasons | undefined, season: number): OptInStatus {
  if (!season) return '-1';
  if (address?.requireOptInSeasonId === season) return 'true';
  return address?.optedOutSeasonId === season ? 'false' : '-1';
}

/** What to save for that answer. */
export function seasonFields(status: OptInStatus, season: number): Required<Seasons> {
  return {
    requireOptInSeasonId: status === 'true' ? season : 0,
    optedOutSeasonId: status === 'false' ? season : 0,
  };
}

/** From a Friday three weeks ago to the end of the week after the next two. */
export function availabilityWindow(now: DateTime): { from: number; to: number } {
  const monday = now.startOf('week');
  return {
    from: monday.minus({ days: 24 }).toMillis(),
    to: monday.plus({ days: 5 + 21 }).toMillis(),
  };
}

export interface TeamEvents {
  /** Missing where the member's team can't be told. */
  team?: ContactLabel;
  events: EventFixture[];
}

export interface Availability {
  fixturesByTeam: TeamEvents[];
  trainingByTeam: TeamEvents[];
}

/** A member's matches and trainings, each under its team and in the order of time. */
export function availabilityByTeam(
  events: readonly EventFixture[],
  { addressLabels }: Pick<Contact, 'addressLabels'>,
  labels: readonly ContactLabel[],
): Availability {
  const byId = labelsById(labels);
  const places = addressLabels.filter(isLive);
  const mine = places.map(({ contactLabelId }) => contactLabelId);
  /** Nobody asks for an answer of who only brings a child. */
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

/** Who gets the club's mail to a member: the first of them, and the others when that one can't be had. */
export function mailRecipients(
  contact: Contact,
  find: (userAccountId: number) => Contact | undefined,
): Contact[] {
  const guardians = guardianIdsOf(contact, contact.addressBookId).flatMap((id) => find(id) ?? []);
  return isAdultMember(contact) ? [contact, ...guardians] : [...guardians, contact];
}

/** The children who would be left without anybody to answer for them. */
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

/** The guardians who were in the club only for this child. */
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

/** Those who look after a member write into the same notes: what somebody else has added since they were read stays. */
export function joinNotes(read: string, written: string, latest: string): string {
  if (latest === read || latest === written) return written;
  const added = written.startsWith(read) ? written.slice(read.length) : written;
  return [latest, added.trim()].filter(Boolean).join('\n');
}

export const isMinor = (age: Age): boolean => age !== 'Unknown' && age < 18;
