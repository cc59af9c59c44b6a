import type { Person } from '@app/shared/data/person';
import type { ModalLoader } from '@app/shared/modal.service';
import type { OpenClub, RegistrationOption } from '@common/wire/registration';

// The pages of this area that other areas can open.

/** Shows Brivel's terms. Closes with "agree" when the person accepts them. With `noContinue` they can only be read. */
export const termsConditions: ModalLoader<{ noContinue: boolean }, 'agree'> = () =>
  import('./pages/terms-conditions.page').then((m) => m.TermsConditionsComponent);

/** Asks whether the person who registers is the guardian of a player. Closes without a result if they cancel. */
export const guardianQuestion: ModalLoader<object, { isGuardian: boolean }> = () =>
  import('./pages/guardian-question.page').then((m) => m.GuardianQuestionModalPage);

/** Explains why the club asks for the data on a step of the registration, and who will see it. */
export const privacyInfo: ModalLoader<
  { slide: number; isGuardian: boolean; isDependant: boolean; postcodeRequired: boolean },
  void
> = () => import('./pages/privacy-info.page').then((m) => m.PrivacyInfoModalComponent);

/** Adds pictures of people who have just registered. Closes with the updated people. */
export const profileImageSlides: ModalLoader<{ contactArray: Person[]; showSkip: boolean }, Person[]> = () =>
  import('./pages/profile-image-slides.page').then((m) => m.ProfileImageSlidesComponent);

/** Shows the club's privacy notices, which the member has to accept. */
export const privacyNotice: ModalLoader<
  { privacyQs?: RegistrationOption[]; voucher?: OpenClub },
  void
> = () => import('./pages/club-privacy.page').then((m) => m.ClubPrivacyPage);
