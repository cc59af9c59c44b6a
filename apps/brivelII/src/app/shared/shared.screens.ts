import type { Country } from '@common/countries';
import type { Contact } from '@common/wire/contacts';
import type { ClubRecord, TwitterProfile } from '@common/wire/session';
import type { CropResult, ImagePurpose, Orientation } from './data/images/crop-delivery.service';
import type { SharedItem } from './data/share-to.service';
import type { SiteTutorialView } from './data/site-tutorial';
import type { ModalLoader, ModalStyle } from './modal.service';

/** One picture, as large as the window. */
export const imagePreview: ModalLoader<{ imageSource: string; description: string }, void> = () =>
  import('./pages/image-preview.page').then((m) => m.ImagePreviewPage);

/** Takes files from the person's cloud drive. */
export const cloudDrive: ModalLoader<object, File[]> = () =>
  import('./pages/cloud-drive.page').then((m) => m.CloudDrivePage);

/** A page of another site. */
export const iframeModal: ModalLoader<{ title: string; url: string }, void> = () =>
  import('./components/iframe-modal.component').then((m) => m.IframeModalComponent);

/** Finds one member among many. With the title "Author", or words for it, it also offers "none". */
export const selectContact: ModalLoader<
  { members: Contact[]; title?: string; none?: string; offersNew?: boolean },
  Contact | 'none'
> = () => import('./components/select-contact-modal.component').then((m) => m.SelectContactModalComponent);

export const videoPreview: ModalLoader<{ videoId: string; type: 'vimeo' | 'youtube' }, void> = () =>
  import('./pages/video-preview.page').then((m) => m.VideoPreviewPage);

/** How a page of the website editor works. Open it with `GeneralModalService`. */
export const siteTutorial: ModalLoader<{ showTutorialFor: SiteTutorialView }, void> = () =>
  import('./components/site-tutorial.component').then((m) => m.SiteTutorialComponent);

/** Plays a video that somebody uploaded. Of several sources, the browser takes the first that it can play. */
export const videoPlayer: ModalLoader<
  { source: string | readonly string[]; poster: string; title: string },
  void
> = () => import('./pages/video-player.page').then((m) => m.VideoPlayerPage);

/** What a club's documents are for, and the offer to begin with them. */
export const explainClubDocuments: ModalLoader<{ currentClub: ClubRecord }, void> = () =>
  import('@app/club-folders/pages/explain-club-documents.page').then((m) => m.ExplainClubDocumentsComponent);

/** Where a picture may go. Open it with `ShareToService`. */
export const shareTo: ModalLoader<
  { dataUrl: string; fileName: string; canPostOnNewsfeed: boolean },
  'newsfeed'
> = () => import('./components/share-to2.component').then((m) => m.ShareTo2Component);

/** Takes what another app shared into this one to a club. */
export const shareReceived: ModalLoader<{ item: SharedItem }, void> = () =>
  import('./pages/share-received.page').then((m) => m.ShareReceivedPage);

/** Reads a QR code, and answers with its text. */
export const scanCode: ModalLoader<object, string> = () =>
  import('./pages/scan-code.page').then((m) => m.ScanCodePage);

/** Offers a club its free pack of drills. */
export const freeFolder: ModalLoader<{ freeFolderCode: string; currentClub: ClubRecord }, void> = () =>
  import('@app/club-folders/pages/free-folder.page').then((m) => m.FreeFolderModalComponent);

/** Finds one country among all; `first` are the ids of those that stand on top. */
export const chooseCountry: ModalLoader<{ first: number[] }, Country> = () =>
  import('./pages/choose-country.page').then((m) => m.ChooseCountryPage);

/** Cuts a picture. Open it with `CropperService.getImage`, which lets the person choose one first. */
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

/** The same for a picture that is at hand already, such as a club's logo. */
export const cropper: ModalLoader<
  { inputImage: string; width: number; height: number; whose: ImagePurpose; title: string },
  CropResult
> = () => import('./components/cropper.component').then((m) => m.CropperComponent);

/** The files on their way to a folder of the club's documents. It closes itself when they have arrived. */
export const uploadPanel: ModalLoader<{ sessionFolderId: number }, void> = () =>
  import('./pages/upload-panel.page').then((m) => m.UploadPanelPage);

/** In a corner, over a page that can be used meanwhile. */
export const uploadPanelLook: ModalStyle = {
  cssClass: 'uploadModal1',
  backdropDismiss: false,
  showBackdrop: false,
  focusTrap: false,
};

/** What a search for a handle found. `value` is missing when nobody was ticked. */
export interface ChosenProfile {
  screenName?: { value: string };
}

/** Which of the profiles that a search found is the club's. */
export const twitterSearch: ModalLoader<{ twitterUsers: TwitterProfile[] }, ChosenProfile> = () =>
  import('./pages/twitter-search.page').then((m) => m.TwitterSearchPage);

/** Finds one entry in a long list; closes with its value. */
export const searchList: ModalLoader<
  { title: string; entries: { value: string; name: string }[]; chosen?: string },
  string
> = () => import('./pages/search-list.page').then((m) => m.SearchListPage);
