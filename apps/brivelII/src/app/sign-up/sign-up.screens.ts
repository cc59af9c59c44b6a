import type { PhoneValue } from '@app/shared/data/phone-value';
import type { ModalLoader, ModalStyle } from '@app/shared/modal.service';
import type { CodeProof } from '@common/wire/sign-up';
import type { OnboardingSlide } from './data/onboarding-slides';

// What other areas may open here.

/** Asks for what a new member's profile lacks. */
export const completeProfile: ModalLoader<object, void> = () =>
  import('./pages/complete-profile.page').then((m) => m.CompleteProfileComponent);

/** What a check answers that failed or was given up, perhaps because the code went to a mistyped number. */
export type NotValid = { result: 'notValid'; userAccountId: -1; mistyped?: boolean; unanswered?: boolean };

/** Open these so that a tap beside them doesn't throw a half-typed code away. */
export const stays: ModalStyle = { backdropDismiss: false };

/** Proves a phone number by the code that was sent to it, and tells whose it is. */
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

/** Nobody is known by that phone number: what now? Nothing when the person goes back to change it. */
export const explainUnknown: ModalLoader<{ theNumberObj: PhoneValue }, 'createNew' | 'findClub'> = () =>
  import('./pages/explain-unknown.page').then((m) => m.ExplainUnknownComponent);

/** Takes the code that was sent by e-mail and tells whose it is. */
export const emailCode: ModalLoader<{ email: string }, CodeProof> = () =>
  import('./pages/email-code.page').then((m) => m.EmailCodePage);

/** The password goes with it, for requests that want it once more; empty when a mailed code proved who it is. */
export type PasswordProof = CodeProof & { password: string };

/** As a profile's request takes it. */
export const proofOf = (proof: PasswordProof | undefined) =>
  proof && (proof.password ? { password: proof.password } : { ownerHash: proof.userHash });

/** Asks for the password of an account. */
export const emailPassword: ModalLoader<
  { email: string; userAccountId: number; why: string },
  PasswordProof
> = () => import('./pages/email-password.page').then((m) => m.EmailPasswordPage);

/** Who is found by their number has another address, perhaps. */
export type UserCheckResult =
  ({ result: 'existingUser'; by?: 'mobile' | 'email' } & CodeProof) | { result: 'newUser' } | NotValid;

/** Finds out whether a person has an account already, and has the owner prove it. Open it with `stays`. */
export const userCheck: ModalLoader<
  { mobileNumberObj: Partial<PhoneValue>; email: string; addressBookId: number; sendSMS: boolean },
  UserCheckResult
> = () => import('./pages/user-check.page').then((m) => m.UserCheckComponent);

/** The tour of what the app does for a club. Open it with `OnboardingSlidesService`. */
export const onboardingSlides: ModalLoader<{ tutSlides: OnboardingSlide[]; startIndex: number }, void> = () =>
  import('./pages/onboarding-slides.page').then((m) => m.OnboardingSlidesComponent);

/** A question to our support, from pages for visitors. */
export const needHelp: ModalLoader<{ fromPage: string }, void> = () =>
  import('./pages/need-help.page').then((m) => m.NeedHelpComponent);
