import type { Modal } from '@app/shared/modal.service';
import type { Branding } from '@common/wire/club';
import type { ClubRecord } from '@common/wire/session';

/** Introduces a club that the person has just been added to. */
export const newClubPrompt: Modal<{ club: ClubRecord }, void> = () =>
  import('./components/new-club-prompt.component').then((m) => m.NewClubPromptComponent);

/** Reads a club's colours off its kit, through the camera. */
export const colourScan = undefined as
  Modal<{ branding: Branding; whichColour: 'bgColor' | 'textColor' | 'highlight' }, Branding> | undefined;

/** Takes a club's colours from its website, or lets the person choose each of them. */
export const brandingColours = undefined as
  Modal<{ currentClub: ClubRecord; onBoarding: boolean }, Branding> | undefined;
