import type { VenueEvent } from '@common/wire/check-in';

export type Who = 'myself' | 'someoneElse';
export type HereTo = 'watch' | 'play';

/** A person's details as they were typed. */
export type PersonValues = Record<'firstName' | 'lastName' | 'number' | 'email', string>;

/** The person who is checking in. */
export interface CheckInContact {
  /** 0 for people without an account. */
  userAccountId: number;
  name: string;
  firstName: string;
  /** Empty if it wasn't given. The same holds for the email address. */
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
  /** Undefined if the venue has no events, or the right one isn't listed. */
  eventFixture?: VenueEvent;
  contact?: CheckInContact;
}
