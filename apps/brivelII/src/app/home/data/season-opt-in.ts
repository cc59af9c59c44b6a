import { isWaiting } from '@common/members';
import type { ContactAddress } from '@common/wire/contacts';
import type { ClubRecord } from '@common/wire/session';
import type { Person } from './family.service';

export type OptIn = 'in' | 'out' | '';

/** Returns the members to ask about the season. People who wait to be accepted aren't asked yet. */
export function membersToAsk(people: Person[], { registrationSettings }: ClubRecord): Person[] {
  return people.filter(
    (person) => person.address && !(registrationSettings?.waitingRoom && isWaiting(person)),
  );
}

/** Returns the members who haven't answered yet whether they take part in the new season. */
export function withoutAnswer(people: Person[], club: ClubRecord): Person[] {
  const season = club.requireOptInSeasonId ?? 0;
  if (season <= 0) return [];
  return membersToAsk(people, club).filter(({ address }) => !answerGiven(address, season));
}

export function answerGiven(address: Person['address'], season: number): OptIn {
  if (address?.requireOptInSeasonId === season) return 'in';
  return address?.optedOutSeasonId === season ? 'out' : '';
}

export function answerFields(answer: OptIn, season: number): Partial<ContactAddress> {
  return answer === 'in'
    ? { requireOptInSeasonId: season, optedOutSeasonId: 0 }
    : { requireOptInSeasonId: 0, optedOutSeasonId: season };
}
