import type { ModalLoader } from '@app/shared/modal.service';
import type { RegistrationOption } from '@common/wire/registration';
import type { ClubRecord } from '@common/wire/session';
import type { PreviewData } from './data/form-preview.service';

// The pages that open from the settings for registration.

export interface MenuOption {
  value: string;
  /** The translation key of the text. */
  label: string;
  icon?: string;
}

/** A small menu beside the element that was tapped. */
export const optionMenu: ModalLoader<{ options: MenuOption[] }, string> = () =>
  import('./pages/option-menu.page').then((m) => m.OptionMenuPage);

/** Lists all questions of the club, and can change their order. */
export const regOptionsList: ModalLoader<{ currentClub: ClubRecord }, void> = () =>
  import('./pages/reg-options-list.page').then((m) => m.RegOptionsListPage);

/** Edits a question, or creates a new one if there is none. */
export const regQuestionEditor: ModalLoader<
  { theRegOption: RegistrationOption | undefined; tag?: string; currentClub: ClubRecord },
  'changes' | 'cancel'
> = () => import('./pages/reg-question-editor.page').then((m) => m.RegQuestionEditor);

/** Shows the questions as members see them on a phone, a tablet and a computer. */
export const regFormPreview: ModalLoader<{ data: PreviewData; url: string }, void> = () =>
  import('./pages/reg-form-preview.page').then((m) => m.RegFormPreviewModal);

/** Lists the questions in clubs that still use the old form. */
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
