import { CRICKET } from './scores';

/** The sports by their number on the server. Schools and clubs with many sports have their own numbers. */
export const sports: Readonly<Record<number, string>> = {
  1001: 'Hockey',
  1002: 'Netball',
  1008: 'Basketball',
  1009: 'Rugby',
  1010: 'Tennis',
  1011: 'Football',
  1012: 'Cricket',
  1613: 'Volleyball',
  2128: 'Handball',
  2902: 'School',
  3676: 'Other',
  3762: 'Rounders',
  4966: 'Multi-sport',
};

/** The month in which a club's season begins: August, or January for cricket in Europe, which is played in summer. */
export const seasonMonth = (club: { sportCodeId: number; timezone?: string }): number =>
  club.sportCodeId === CRICKET && club.timezone?.startsWith('Europe/') ? 1 : 8;
