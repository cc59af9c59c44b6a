/** The beginning of the name of a club's database. The club's code follows. */
export const CLUB_DB = 'managerDB-';
