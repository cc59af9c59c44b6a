import type { VenueEvent } from '@common/wire/check-in';

export type Who = 'myself' | 'someoneElse';
export type HereTo = 'watch' | 'play';

/** A person's details as they were typed. */
export type PersonValues = Record<'firstName' | 'lastName' | 'number' | 'email', string>;

/** The person who is checking in. */
export interface CheckInContact {
  /** The person's id, or 0 for people without an account. */
  userAccountId: number;
  name: string;
  firstName: string;
  /** The phone number, or an empty text if the person hasn't given one. */
  number: string;
  email: string;
  /** The time at which the check-in began. */
  checkIn: number;
  /** Whether the person has already given the consent that the hockey association asks for. */
  ehParticipation?: boolean;
}

/** The check-in of one person while they fill it in. */
export interface CheckInRecord {
  who: Who;
  hereTo?: HereTo;
  /** The event for which the person has come. Undefined if the venue has no events, or the right one isn't listed. */
  eventFixture?: VenueEvent;
  contact?: CheckInContact;
}
