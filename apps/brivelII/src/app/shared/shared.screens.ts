import type { Country } from '@common/countries';
import type { Contact } from '@common/wire/contacts';
import type { ClubRecord, TwitterProfile } from '@common/wire/session';
import type { CropResult, ImagePurpose, Orientation } from './data/images/crop-delivery.service';
import type { SharedItem } from './data/share-to.service';
import type { SiteTutorialView } from './data/site-tutorial';
import type { ModalLoader, ModalStyle } from './modal.service';

/** Shows a picture in full screen. */
export const imagePreview: ModalLoader<{ imageSource: string; description: string }, void> = () =>
  import('./pages/image-preview.page').then((m) => m.ImagePreviewPage);

/** Lets people choose files from their cloud drive. */
export const cloudDrive: ModalLoader<object, File[]> = () =>
  import('./pages/cloud-drive.page').then((m) => m.CloudDrivePage);

/** Shows a page of another website. */
export const iframeModal: ModalLoader<{ title: string; url: string }, void> = () =>
  import('./components/iframe-modal.component').then((m) => m.IframeModalComponent);

/** Lets people choose a member. With the title "Author" or a `noneOptionText`, they can also choose nobody. */
export const selectContact: ModalLoader<
  { members: Contact[]; title?: string; noneOptionText?: string; canAddNewMember?: boolean },
  Contact | 'none'
> = () => import('./components/select-contact-modal.component').then((m) => m.SelectContactModalComponent);

export const videoPreview: ModalLoader<{ videoId: string; type: 'vimeo' | 'youtube' }, void> = () =>
  import('./pages/video-preview.page').then((m) => m.VideoPreviewPage);

/** Explains a page of the website editor. Open it with `GeneralModalService`. */
export const siteTutorial: ModalLoader<{ showTutorialFor: SiteTutorialView }, void> = () =>
  import('./components/site-tutorial.component').then((m) => m.SiteTutorialComponent);

/** Plays a video. If there are several sources, the browser uses the first one that it supports. */
export const videoPlayer: ModalLoader<
  { source: string | readonly string[]; poster: string; title: string },
  void
> = () => import('./pages/video-player.page').then((m) => m.VideoPlayerPage);

/** Explains the club's documents, and offers to activate them. */
export const explainClubDocuments: ModalLoader<{ currentClub: ClubRecord }, void> = () =>
  import('@app/club-folders/pages/explain-club-documents.page').then((m) => m.ExplainClubDocumentsComponent);

/** Offers places to share a picture. Open it with `ShareToService`. */
export const shareTo: ModalLoader<
  { dataUrl: string; fileName: string; canPostOnNewsfeed: boolean },
  'newsfeed'
> = () => import('./components/share-to2.component').then((m) => m.ShareTo2Component);

/** Asks where to share something that came from another app. */
export const shareReceived: ModalLoader<{ sharedItem: SharedItem }, void> = () =>
  import('./pages/share-received.page').then((m) => m.ShareReceivedPage);

/** Scans a QR code and returns its text. */
export const scanCode: ModalLoader<object, string> = () =>
  import('./pages/scan-code.page').then((m) => m.ScanCodePage);

/** Offers a club a free folder with drills. */
export const freeFolder: ModalLoader<{ freeFolderCode: string; currentClub: ClubRecord }, void> = () =>
  import('@app/club-folders/pages/free-folder.page').then((m) => m.FreeFolderModalComponent);

/** Lets people choose a country. The list begins with the countries in `topCountryIds`. */
export const chooseCountry: ModalLoader<{ topCountryIds: number[] }, Country> = () =>
  import('./pages/choose-country.page').then((m) => m.ChooseCountryPage);

/** Lets people crop a picture. Open it with `CropperService.chooseAndCropPicture`, which also lets them choose the picture. */
export const imageCrop: ModalLoader<
  {
    whose: ImagePurpose;
    updateId: number;
    width: number;
    height: number;
    title: string;
    myImage: string;
    fileName: string;
    orientation: Orientation | undefined;
    roundCrop: boolean;
  },
  CropResult
> = () => import('./pages/image-crop.page').then((m) => m.ImageCropPageComponent);

/** Lets people crop an existing picture, such as a club's logo. */
export const cropper: ModalLoader<
  { inputImage: string; width: number; height: number; whose: ImagePurpose; title: string },
  CropResult
> = () => import('./components/cropper.component').then((m) => m.CropperComponent);

/**
 * Shows the files that are being uploaded to a folder of the club's documents. It closes itself when the upload is
 * complete.
 */
export const uploadPanel: ModalLoader<{ sessionFolderId: number }, void> = () =>
  import('./pages/upload-panel.page').then((m) => m.UploadPanelPage);

/** Places the panel in a corner, so that people can still use the page. */
export const uploadPanelLook: ModalStyle = {
  cssClass: 'uploadModal1',
  backdropDismiss: false,
  showBackdrop: false,
  focusTrap: false,
};

/** The selected profile, or an empty object if none was selected. */
export interface ChosenProfile {
  screenName?: { value: string };
}

/** Lets people choose the club's profile from search results. */
export const twitterSearch: ModalLoader<{ twitterUsers: TwitterProfile[] }, ChosenProfile> = () =>
  import('./pages/twitter-search.page').then((m) => m.TwitterSearchPage);

/** Lets people search a long list and choose an entry. Returns its value. */
export const searchList: ModalLoader<
  { title: string; entries: { value: string; name: string }[]; selectedValue?: string },
  string
> = () => import('./pages/search-list.page').then((m) => m.SearchListPage);

/** A menu that leads to the settings and, for people who may accept members, to the waiting room. */
export const clubPageOptions: ModalLoader<{ showAdmin: boolean }, 'settings' | 'waitingRoom'> = () =>
  import('./components/club-page-options.component').then((m) => m.ClubPageOptionsComponent);
