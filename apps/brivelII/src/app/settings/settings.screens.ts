import type { BrandColour } from '@app/shared/data/colour-scan.service';
import type { ModalLoader } from '@app/shared/modal.service';
import type { Conversation } from '@common/wire/chats';
import type { Branding } from '@common/wire/club';
import type { ClubRecord } from '@common/wire/session';

// Modals of this area that other areas can open.

/** Asks people how they like the app. Open it with `RatingService`. */
export const rating: ModalLoader<{ conversation: Conversation }, void> = () =>
  import('./components/rating-modal.component').then((m) => m.RatingModalComponent);

/** Lets administrators change the club's branding, with a preview. */
export const appBranding: ModalLoader<{ section: 'colours' | 'logo' | 'cover' }, void> = () =>
  import('./pages/app-branding.page').then((m) => m.AppBrandingComponent);

/** Lets people choose the colours of a new club, and returns them. */
export const brandingColours: ModalLoader<
  { currentClub: ClubRecord | undefined; onBoarding: boolean },
  Branding
> = () => import('./components/branding-colours.component').then((m) => m.BrandingColoursComponent);

/** Lets people choose a colour with the camera. Open it with `ColourScanService`. */
export const colourScan: ModalLoader<
  { branding: Branding; whichColour: BrandColour; allowHighlightContrast?: boolean },
  Branding
> = () => import('./pages/colour-scan.page').then((m) => m.ColourScanComponent);

/** Shows many colours and returns the selected one. The colours in `moreColors` come first. */
export const colourPalette: ModalLoader<{ currentClub: ClubRecord; moreColors: string[] }, string> = () =>
  import('./pages/colour-palette.page').then((m) => m.ColourPalettePage);

/** Shows an image from the web in full size. Returns it if the person chooses it. */
export const enlargeImage: ModalLoader<{ type: 'logo' | 'cover'; image: string }, string> = () =>
  import('./pages/enlarge-image.page').then((m) => m.EnlargeImageComponent);

/**
 * Shows which features of the older web app are already available in this app. Open it with
 * `OldBrivelService.notAvailable`.
 */
export const roadMap: ModalLoader<{ fromAction: string | undefined }, void> = () =>
  import('./pages/road-map.page').then((m) => m.IncompleteRoadMapModalComponent);
