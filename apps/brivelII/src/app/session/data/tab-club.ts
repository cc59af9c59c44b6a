/**
 * The key under which this tab stores its current club, and the id of the person who uses the tab. Other tabs may show
 * other clubs.
 */
const tabClubKey = 'club';

/** Returns the code of the club that this person has used last in this tab. */
export function clubOfTab(userAccountId: number | string): string | undefined {
  const storedText = sessionStorage.getItem(tabClubKey);
  const [storedId, club] = storedText?.split(' ') ?? [];
  return storedId === String(userAccountId) ? club : undefined;
}

export function storeClubOfTab(userAccountId: number, club: string): void {
  if (!club) return;
  try {
    sessionStorage.setItem(tabClubKey, `${userAccountId} ${club}`);
  } catch {
    // If the device is full, the tab opens the club that was last used anywhere.
  }
}

export const deleteClubOfTab = (): void => sessionStorage.removeItem(tabClubKey);
