import { isNewNavigation } from '@app/platform/data/new-navigation';
import type { RegistrationOption } from '@common/wire/registration';
import type { RegistrationFormVariables } from './club-registration-options.service';

/** Answers that aren't saved on the server yet. */
export interface UnsavedAnswers {
  /** The title of the section that was open. */
  section: string;
  answers: [registrationOptionId: number, value: RegistrationOption['value']][];
}

export interface UnsentAnswers extends UnsavedAnswers {
  club: string;
  /** The id of the person who answers. */
  userAccountId: number;
  /** The options with which the form was opened, including the member whom the answers are about. */
  variables: RegistrationFormVariables;
}

const STORAGE_KEY = 'unsentAnswers';

/**
 * Stores unsaved answers, because phones may close the page while somebody looks for information. They can contain
 * medical data, so only this tab can read them, and they are deleted when the form is closed.
 */
export function storeUnsentAnswers(unsent: UnsentAnswers | undefined): void {
  try {
    if (unsent) {
      sessionStorage.setItem(STORAGE_KEY, JSON.stringify(unsent));
    } else {
      sessionStorage.removeItem(STORAGE_KEY);
    }
  } catch {
    // The device is full, so the answers are only kept until the page is closed.
  }
}

/** Returns the answers from before the page was reloaded, and deletes them from the device. */
export function takeUnsentAnswers(userAccountId: number, club: string): UnsentAnswers | undefined {
  const storedAnswers = JSON.parse(sessionStorage.getItem(STORAGE_KEY) ?? 'null') as UnsentAnswers | null;
  sessionStorage.removeItem(STORAGE_KEY);
  const isSamePerson = storedAnswers?.userAccountId === userAccountId && storedAnswers.club === club;
  const isAfterReload = !isNewNavigation();
  return isSamePerson && isAfterReload ? storedAnswers : undefined;
}
