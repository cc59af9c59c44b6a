import type { Person } from '@app/shared/data/person';
import type { ModalLoader } from '@app/shared/modal.service';
import type { OpenClub, RegistrationOption } from '@common/wire/registration';

// What other areas may open here.

/** The product's terms. Answers "agree" once the person does; with `noContinue` they are only read. */
export const termsConditions: ModalLoader<{ noContinue: boolean }, 'agree'> = () =>
  import('./pages/terms-conditions.page').then((m) => m.TermsConditionsComponent);

/** Whether the person who registers looks after somebody who plays. Nothing when they turn back. */
export const guardianQuestion: ModalLoader<object, { isGuardian: boolean }> = () =>
  import('./pages/guardian-question.page').then((m) => m.GuardianQuestionModalPage);

/** Why the club asks for what a step of the registration asks, and who will see it. */
export const privacyInfo: ModalLoader<
  { slide: number; isGuardian: boolean; isDependant: boolean; postcodeRequired: boolean },
  void
> = () => import('./pages/privacy-info.page').then((m) => m.PrivacyInfoModalComponent);

/** Portraits for people who have registered. Answers with them as they are then. */
export const profileImageSlides: ModalLoader<{ contactArray: Person[]; showSkip: boolean }, Person[]> = () =>
  import('./pages/profile-image-slides.page').then((m) => m.ProfileImageSlidesComponent);

/** What the club says about people's data, for a member to accept. */
export const privacyNotice: ModalLoader<
  { privacyQs?: RegistrationOption[]; voucher?: OpenClub },
  void
> = () => import('./pages/club-privacy.page').then((m) => m.ClubPrivacyPage);
