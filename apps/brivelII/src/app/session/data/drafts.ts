import type { draftStorageKeys } from './stored-login.service';

type DraftKey = (typeof draftStorageKeys)[keyof typeof draftStorageKeys];

/**
 * Reads a draft from before a reload. Phones may close the page while somebody uses another app, so drafts are kept in
 * the session storage.
 */
export function readDraft<Draft>(key: DraftKey): Draft | undefined {
  try {
    return JSON.parse(sessionStorage.getItem(key) ?? 'null') ?? undefined;
  } catch {
    return undefined;
  }
}

export function storeDraft(key: DraftKey, draft: unknown): void {
  try {
    sessionStorage.setItem(key, JSON.stringify(draft));
  } catch {
    // The storage is full, so the draft only lasts until the page is closed.
  }
}
