import type { PhoneValue } from '@app/shared/data/phone-value';
import type { ModalLoader, ModalStyle } from '@app/shared/modal.service';
import type { CodeProof } from '@common/wire/sign-up';
import type { OnboardingSlide } from './data/onboarding-slides';

// The pages of this area that other areas can open.

/**
 * Asks new members for the details that are missing in their profile. `whoItIs` says whether they are the person whom
 * the club has entered, if they were asked.
 */
export const completeProfile: ModalLoader<{ whoItIs: 'self' | 'guardian' | undefined }, void> = () =>
  import('./pages/complete-profile.page').then((m) => m.CompleteProfileComponent);

/**
 * The result if a code couldn't be checked, or if the person gave up. `mistyped` means that they want to correct the
 * phone number or address.
 */
export type NotValid = { result: 'notValid'; userAccountId: -1; mistyped?: boolean; unanswered?: boolean };

/** Whether somebody has proven that an account is theirs. Otherwise the code was wrong, or they gave up. */
export const isCodeProof = (result: CodeProof | NotValid | undefined): result is CodeProof =>
  !!result && !('result' in result);

/** Pass this style to a modal that asks for a code or password, so that a tap beside it doesn't close it. */
export const noBackdropDismiss: ModalStyle = { backdropDismiss: false };

/** Asks for the code that was sent to a phone number. Closes with the account of the number's owner. */
export const validateSms: ModalLoader<
  {
    numberObj: string | PhoneValue | undefined;
    clientShouldSMS: boolean;
    codeLength: number | undefined;
    showBack: boolean;
    email: boolean;
    isKnown?: boolean;
    mayCorrect?: boolean;
    credential?: string;
  },
  CodeProof | NotValid
> = () => import('./pages/validate-sms.page').then((m) => m.ValidateSmsComponent);

/**
 * Says that no account has this phone number, and offers other options. Closes without a result if the person wants to
 * correct the number.
 */
export const explainUnknown: ModalLoader<{ theNumberObj: PhoneValue }, 'createNew' | 'findClub'> = () =>
  import('./pages/explain-unknown.page').then((m) => m.ExplainUnknownComponent);

/** Asks for the code that was sent by email. Closes with the account of the address's owner. */
export const emailCode: ModalLoader<{ email: string }, CodeProof> = () =>
  import('./pages/email-code.page').then((m) => m.EmailCodePage);

/**
 * An account whose owner has entered their password or a code. Some requests need the password again. It is empty if the
 * person has used a code.
 */
export type PasswordProof = CodeProof & { password: string };

/** Converts the proof to the fields that the request for a profile expects. */
export function toProofFields(proof: PasswordProof | undefined): { password?: string; ownerHash?: string } {
  if (!proof) return {};
  return proof.password ? { password: proof.password } : { ownerHash: proof.userHash };
}

/** Asks for the password of an account. */
export const emailPassword: ModalLoader<
  { email: string; userAccountId: number; why: string },
  PasswordProof
> = () => import('./pages/email-password.page').then((m) => m.EmailPasswordPage);

/**
 * The result of the check. `by` says whether an existing account was found by its phone number or by its email
 * address. The other one may differ from what the person has typed.
 */
export type UserCheckResult =
  ({ result: 'existingUser'; by?: 'mobile' | 'email' } & CodeProof) | { result: 'newUser' } | NotValid;

/**
 * Checks whether a person already has an account, and asks them to prove that it is theirs. Open it with the style
 * `noBackdropDismiss`.
 */
export const userCheck: ModalLoader<
  { mobileNumberObj: Partial<PhoneValue>; email: string; addressBookId: number; sendSMS: boolean },
  UserCheckResult
> = () => import('./pages/user-check.page').then((m) => m.UserCheckComponent);

/** A tour of what the app can do for a club. Open it with `OnboardingSlidesService`. */
export const onboardingSlides: ModalLoader<{ tutSlides: OnboardingSlide[]; startIndex: number }, void> = () =>
  import('./pages/onboarding-slides.page').then((m) => m.OnboardingSlidesComponent);

/** Sends a question to Brivel's support. People who aren't signed in can use it, too. */
export const needHelp: ModalLoader<{ fromPage: string }, void> = () =>
  import('./pages/need-help.page').then((m) => m.NeedHelpComponent);
