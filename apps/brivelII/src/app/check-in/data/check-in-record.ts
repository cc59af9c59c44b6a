import type { VenueEvent } from '@common/wire/check-in';

export type Who = 'myself' | 'someoneElse';
export type HereTo = 'watch' | 'play';

/** As a person types who they are. */
export type PersonValues = Record<'firstName' | 'lastName' | 'number' | 'email', string>;

/** Who is checking in. */
export interface CheckInContact {
  /** 0 for who has no account. */
  userAccountId: number;
  name: string;
  firstName: string;
  /** Empty, like the e-mail address, when it wasn't given. */
  number: string;
  email: string;
  /** When the check-in began. */
  checkIn: number;
  /** Agreed already to what the national hockey body asks. */
  ehParticipation?: boolean;
}

/** One person's check-in while it is put together. */
export interface CheckInRecord {
  who: Who;
  hereTo?: HereTo;
  /** None when the venue has no events, or it isn't listed. */
  eventFixture?: VenueEvent;
  contact?: CheckInContact;
}
