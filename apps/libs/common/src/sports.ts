/** By the server's number. Schools and clubs of many sports have one of their own. */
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
