import type { ModalLoader } from '@app/shared/modal.service';
import type { RegistrationOption } from '@common/wire/registration';
import type { ClubRecord } from '@common/wire/session';
import type { PreviewData } from './data/form-preview.service';

// What opens over the settings of a club's registration.

export interface MenuOption {
  value: string;
  /** Key of its text. */
  label: string;
  icon?: string;
}

/** A few choices beside what was tapped. */
export const optionMenu: ModalLoader<{ options: MenuOption[] }, string> = () =>
  import('./pages/option-menu.page').then((m) => m.OptionMenuPage);

/** All questions of the club, to be put in order. */
export const regOptionsList: ModalLoader<{ currentClub: ClubRecord }, void> = () =>
  import('./pages/reg-options-list.page').then((m) => m.RegOptionsListPage);

/** One question; without one it makes another. */
export const regQuestionEditor: ModalLoader<
  { theRegOption: RegistrationOption | undefined; tag?: string; currentClub: ClubRecord },
  'changes' | 'cancel'
> = () => import('./pages/reg-question-editor.page').then((m) => m.RegQuestionEditor);

/** The questions as a member answers them, on devices of three sizes. */
export const regFormPreview: ModalLoader<{ data: PreviewData; url: string }, void> = () =>
  import('./pages/reg-form-preview.page').then((m) => m.RegFormPreviewModal);

/** The same for clubs with the earlier form. */
export const classicRegOptions: ModalLoader<
  { clubRegistrationOptions: RegistrationOption[]; currentClub: ClubRecord },
  void
> = () => import('./pages/classic-reg-options.page').then((m) => m.ClassicRegOptionsPage);

export const regQuestionBuilder: ModalLoader<
  {
    theRegOption: RegistrationOption | undefined;
    clubRegistrationOptionsLength: number;
    currentClub: ClubRecord;
  },
  'changes' | 'cancel'
> = () => import('./pages/reg-question-builder.page').then((m) => m.RegQuestionBuilder);
