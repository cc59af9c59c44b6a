/** The key for the current club of this tab. Other tabs may show other clubs. */
const tabClubKey = 'club';

export function clubOfTab(userAccountId: number | string): string | undefined {
  const [person, club] = sessionStorage.getItem(tabClubKey)?.split(' ') ?? [];
  return person === String(userAccountId) ? club : undefined;
}

export function storeClubOfTab(userAccountId: number, club: string): void {
  try {
    if (club) {
      sessionStorage.setItem(tabClubKey, `${userAccountId} ${club}`);
    }
  } catch {
    // If the device is full, the tab opens the club that was last used anywhere.
  }
}

export const deleteClubOfTab = (): void => sessionStorage.removeItem(tabClubKey);
