/** What a team's mail address begins with: "Alevín A, Girls’" becomes "alevinagirls". */
export const mailNameOf = (name: string) =>
  name
    .normalize('NFD')
    .replace(/[^a-z\d]/gi, '')
    .toLowerCase();
