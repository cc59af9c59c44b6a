/** The club in which this tab is: in another one the person may have turned to another club. */
const key = 'club';

export function clubOfTab(userAccountId: number | string): string | undefined {
  const [person, club] = sessionStorage.getItem(key)?.split(' ') ?? [];
  return person === String(userAccountId) ? club : undefined;
}

export function keepClubOfTab(userAccountId: number, club: string): void {
  try {
    if (club) {
      sessionStorage.setItem(key, `${userAccountId} ${club}`);
    }
  } catch {
    // On a full device the tab begins where the person was last.
  }
}

export const forgetClubOfTab = (): void => sessionStorage.removeItem(key);
