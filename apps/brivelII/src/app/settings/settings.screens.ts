import type { ModalLoader } from '@app/shared/modal.service';
import type { Conversation } from '@common/wire/chats';
import type { Branding } from '@common/wire/club';
import type { ClubRecord } from '@common/wire/session';

// What other areas may open here.

/** Asks how the person likes the app. Open it with `RatingService`. */
export const rating: ModalLoader<{ conversation: Conversation }, void> = () =>
  import('./components/rating-modal.component').then((m) => m.RatingModalComponent);

export type BrandColour = 'bgColor' | 'textColor' | 'highlight' | 'highlightContrast';

/** How the club looks, with a preview. Only for administrators. */
export const appBranding: ModalLoader<{ section: 'colours' | 'logo' | 'cover' }, void> = () =>
  import('./pages/app-branding.page').then((m) => m.AppBrandingComponent);

/** The colours of a new club, one by one or from its website. Answers with them once the person is done. */
export const brandingColours: ModalLoader<
  { currentClub: ClubRecord | undefined; onBoarding: boolean },
  Branding
> = () => import('./components/branding-colours.component').then((m) => m.BrandingColoursComponent);

/** Reads colours off a kit, through the camera. Open it with `ColourScanService`. */
export const colourScan: ModalLoader<
  { branding: Branding; whichColour: BrandColour; allowHighlightContrast?: boolean },
  Branding
> = () => import('./pages/colour-scan.page').then((m) => m.ColourScanComponent);

/** Many colours to choose one from; `moreColors` come first. */
export const colourPalette: ModalLoader<{ currentClub: ClubRecord; moreColors: string[] }, string> = () =>
  import('./pages/colour-palette.page').then((m) => m.ColourPalettePage);

/** A picture from the web in its full size. Answers with it once it is chosen. */
export const enlargeImage: ModalLoader<{ type: 'logo' | 'cover'; image: string }, string> = () =>
  import('./pages/enlarge-image.page').then((m) => m.EnlargeImageComponent);

/** Which features have moved here from the older web app. Open it with `OldBrivelService.notAvailable`. */
export const roadMap: ModalLoader<{ fromAction: string | undefined }, void> = () =>
  import('./pages/road-map.page').then((m) => m.IncompleteRoadMapModalComponent);
