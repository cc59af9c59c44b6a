/** The key for the current club of this tab. Other tabs may show other clubs. */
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
    // If the device is full, the tab opens the club that was last used anywhere.
  }
}

export const forgetClubOfTab = (): void => sessionStorage.removeItem(key);
