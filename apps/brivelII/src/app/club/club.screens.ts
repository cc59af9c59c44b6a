import type { Modal } from '@app/shared/modal.service';
import type { ClubRecord } from '@common/wire/session';

/** Introduces a club that the person has just been added to. */
export const newClubPrompt: Modal<{ club: ClubRecord }, void> = () =>
  import('./components/new-club-prompt.component').then((m) => m.NewClubPromptComponent);
