import { isNewNavigation } from '@app/platform/data/new-navigation';
import type { RegistrationOption } from '@common/wire/registration';
import type { RegistrationFormVariables } from './club-registration-options.service';

/** What somebody has answered, and the server doesn't have yet. */
export interface BegunAnswers {
  /** The heading under which they were. */
  section: string;
  answers: [registrationOptionId: number, value: RegistrationOption['value']][];
}

export interface UnsentAnswers extends BegunAnswers {
  club: string;
  /** Who gives them. */
  userAccountId: number;
  /** For whom, and how the form was opened. */
  variables: RegistrationFormVariables;
}

const key = 'unsentAnswers';

/**
 * Phones drop the page while somebody looks up a number. Only this tab has what they wrote, which may be medical, and
 * no longer than the form is open.
 */
export function keepAnswers(unsent: UnsentAnswers | undefined): void {
  try {
    if (unsent) {
      sessionStorage.setItem(key, JSON.stringify(unsent));
    } else {
      sessionStorage.removeItem(key);
    }
  } catch {
    // On a full device they last as long as the page.
  }
}

/** Of before the page was loaded again, once. */
export function takeAnswers(userAccountId: number, club: string): UnsentAnswers | undefined {
  const left = JSON.parse(sessionStorage.getItem(key) ?? 'null') as UnsentAnswers | null;
  sessionStorage.removeItem(key);
  const isTheirs = left?.userAccountId === userAccountId && left.club === club;
  return isTheirs && !isNewNavigation() ? left : undefined;
}
