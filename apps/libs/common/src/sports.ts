// The server's codes for sports
export const HOCKEY = 1001;
export const NETBALL = 1002;
export const BASKETBALL = 1008;
export const RUGBY = 1009;
export const TENNIS = 1010;
export const FOOTBALL = 1011;
export const CRICKET = 1012;
export const VOLLEYBALL = 1613;
export const HANDBALL = 2128;
export const SCHOOL = 2902;
export const OTHER_SPORT = 3676;
export const ROUNDERS = 3762;
export const MULTI_SPORT = 4966;

/** The sports by their number on the server. Schools and clubs with many sports have their own numbers. */
export const sports: Readonly<Record<number, string>> = {
  [HOCKEY]: 'Hockey',
  [NETBALL]: 'Netball',
  [BASKETBALL]: 'Basketball',
  [RUGBY]: 'Rugby',
  [TENNIS]: 'Tennis',
  [FOOTBALL]: 'Football',
  [CRICKET]: 'Cricket',
  [VOLLEYBALL]: 'Volleyball',
  [HANDBALL]: 'Handball',
  [SCHOOL]: 'School',
  [OTHER_SPORT]: 'Other',
  [ROUNDERS]: 'Rounders',
  [MULTI_SPORT]: 'Multi-sport',
};

/** The month in which a club's season begins: August, or January for cricket in Europe, which is played in summer. */
export function seasonStartMonth(club: { sportCodeId: number; timezone?: string }): number {
  const isEuropeanCricket = club.sportCodeId === CRICKET && club.timezone?.startsWith('Europe/');
  return isEuropeanCricket ? JANUARY : AUGUST;
}

const JANUARY = 1;
const AUGUST = 8;
