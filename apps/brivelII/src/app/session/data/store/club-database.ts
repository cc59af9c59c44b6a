/** Before a club's code, the name of its database. */
export const CLUB_DB = 'managerDB-';
