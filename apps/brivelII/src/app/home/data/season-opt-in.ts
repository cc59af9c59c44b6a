import { isWaiting } from '@common/members';
import type { ContactAddress } from '@common/wire/contacts';
import type { ClubRecord } from '@common/wire/session';
import type { Person } from './family.service';

/** Whether a member takes part in the new season, or an empty text if they haven't answered. */
export type SeasonAnswer = 'in' | 'out' | '';

/** Returns the members to ask about the season. People who wait to be accepted aren't asked yet. */
export function membersToAsk(people: Person[], { registrationSettings }: ClubRecord): Person[] {
  return people.filter((person) => {
    const isInWaitingRoom = !!registrationSettings?.waitingRoom && isWaiting(person);
    return !!person.address && !isInWaitingRoom;
  });
}

/** Returns the members who haven't answered yet whether they take part in the new season. */
export function membersWithoutAnswer(people: Person[], club: ClubRecord): Person[] {
  const season = club.requireOptInSeasonId ?? 0;
  if (season <= 0) return [];
  return membersToAsk(people, club).filter(({ address }) => !storedSeasonAnswer(address, season));
}

export function storedSeasonAnswer(address: Person['address'], season: number): SeasonAnswer {
  if (address?.requireOptInSeasonId === season) return 'in';
  if (address?.optedOutSeasonId === season) return 'out';
  return '';
}

export function fieldsForSeasonAnswer(answer: SeasonAnswer, season: number): Partial<ContactAddress> {
  return answer === 'in'
    ? { requireOptInSeasonId: season, optedOutSeasonId: 0 }
    : { requireOptInSeasonId: 0, optedOutSeasonId: season };
}
