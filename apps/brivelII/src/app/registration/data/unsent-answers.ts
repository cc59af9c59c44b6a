import { isNewNavigation } from '@app/platform/data/new-navigation';
import type { RegistrationOption } from '@common/wire/registration';
import type { RegistrationFormVariables } from './club-registration-options.service';

/** Answers that aren't saved on the server yet. */
export interface BegunAnswers {
  /** The title of the section that was open. */
  section: string;
  answers: [registrationOptionId: number, value: RegistrationOption['value']][];
}

export interface UnsentAnswers extends BegunAnswers {
  club: string;
  /** The id of the person who answers. */
  userAccountId: number;
  /** The options with which the form was opened, including the member whom the answers are about. */
  variables: RegistrationFormVariables;
}

const key = 'unsentAnswers';

/**
 * Stores unsaved answers, because phones may close the page while somebody looks for information. They can contain
 * medical data, so only this tab can read them, and they are deleted when the form is closed.
 */
export function keepAnswers(unsent: UnsentAnswers | undefined): void {
  try {
    if (unsent) {
      sessionStorage.setItem(key, JSON.stringify(unsent));
    } else {
      sessionStorage.removeItem(key);
    }
  } catch {
    // The device is full, so the answers are only kept until the page is closed.
  }
}

/** The answers from before the page was reloaded. They can be read only once. */
export function takeAnswers(userAccountId: number, club: string): UnsentAnswers | undefined {
  const left = JSON.parse(sessionStorage.getItem(key) ?? 'null') as UnsentAnswers | null;
  sessionStorage.removeItem(key);
  const isTheirs = left?.userAccountId === userAccountId && left.club === club;
  return isTheirs && !isNewNavigation() ? left : undefined;
}
