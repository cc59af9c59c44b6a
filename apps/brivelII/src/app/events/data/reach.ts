/** How far back a calendar reaches: half a year. */
export const REACH = 15_770_000_000;
