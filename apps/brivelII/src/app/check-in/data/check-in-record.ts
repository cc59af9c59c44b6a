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
  /** The phone number. Empty if it wasn't given, like the email address. */
  number: string;
  email: string;
  /** The time at which the check-in began. */
  checkIn: number;
  /** Whether the person has already agreed to what the hockey association asks. */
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
