/** The part of a team's email address in front of the "@": "Alevín A, Girls’" becomes "alevinagirls". */
export const teamEmailName = (name: string) =>
  name
    .normalize('NFD')
    .replace(/[^a-z\d]/gi, '')
    .toLowerCase();
