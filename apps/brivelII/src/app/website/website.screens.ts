import type { ModalLoader, PageLoader } from '@app/shared/modal.service';
import type { ContactLabel, TrainingTime } from '@common/wire/contacts';
import type { EventFixture } from '@common/wire/events';
import type { ClubRecord, CurrentUser } from '@common/wire/session';
import type {
  BlockContact,
  BlockLink,
  BotIntent,
  ContentBlock,
  FaqBlockData,
  MenuItem,
  PageLayout,
  PageTag,
  SiteDocument,
  SiteImage,
  SitePage,
  SiteSettings,
  Sponsor,
  WebsiteFeature,
} from '@common/wire/website';
import type { BehaviorSubject } from 'rxjs';
import type { BlockType } from './data/blocks';
import type { ReaderItem } from './data/content-reader.service';
import type { HomeSections } from './data/home-page';
import type { LinkTarget } from './data/link-target';
import type { PublishTask } from './data/publish-routes';
import type { PublishChoice } from './data/publish.service';
import type { SiteFilm } from './data/site-video';
import type { SquadPerson } from './data/team-squad';
import type { TemplateChoice } from './data/template-choice';
import type { OpenEvent } from './render/site-open-event.service';

export type { OpenEvent };

// What other areas may open here.

/** The club's articles, one beside the other. Open it with `ContentReaderService`. */
export const contentReader: ModalLoader<
  { content: ReaderItem[]; initialIndex: number; currentClub: ClubRecord },
  void
> = () => import('./pages/content-reader.page').then((m) => m.ContentReaderModalComponent);

/** Makes the record of a page, or changes it; with `createNews` that of an article. Closes with it once it is stored. */
export const createPage: ModalLoader<
  {
    pageData?: SitePage;
    menuItem?: MenuItem;
    createNews?: boolean;
    clearPage?: boolean;
    noContent?: boolean;
    currentClub: ClubRecord;
  },
  SitePage
> = () => import('./pages/create-page.page').then((m) => m.CreatePageComponent);

/** What kind of page it becomes. */
export const selectTemplate: ModalLoader<
  { anchorText: string; pageName: string; currentClub: ClubRecord; pageData?: SitePage },
  TemplateChoice
> = () => import('./pages/select-template.page').then((m) => m.SelectTemplateComponent);

/** Chooses pictures of the website, or brings new ones. With `singleImage` there is one at most. */
export const siteImageLibrary: ModalLoader<
  {
    imageBlockData: SiteImage[] | undefined;
    singleImage: boolean;
    heading: string;
    allowVideo: boolean;
    saveButton: string;
    purpose: string;
    tags: string[];
  },
  SiteImage[]
> = () => import('./pages/site-image-library.page').then((m) => m.SiteImageLibraryComponent);

/** Adds or changes an entry of the site's menu. */
export const editMenuItem: ModalLoader<
  {
    menuItem?: MenuItem;
    currentLength: number;
    parentPath: string;
    canBeSubMenu: boolean;
    heading?: string;
  },
  MenuItem | 'delete'
> = () => import('./pages/edit-menu-item.page').then((m) => m.EditMenuItemComponent);

/** Whether the menu lies on top of the pages. */
export const menuSettings: ModalLoader<{ horizontal: boolean }, boolean> = () =>
  import('./pages/menu-settings.page').then((m) => m.MenuSettingsComponent);

/** Writes the text of a page, and saves it. Closes with whether anything was changed. */
export const pageEditor: ModalLoader<{ webPage: SitePage }, boolean> = () =>
  import('./pages/page-editor.page').then((m) => m.DiyLayoutOnePage);

/** Arranges the first page of the site, and saves it. Closes with whether anything was changed. */
export const homeEditor: ModalLoader<{ page: SitePage; club: ClubRecord }, boolean> = () =>
  import('./pages/website-home-editor.page').then((m) => m.WebsiteHomeEditorPage);

/** Chooses whose matches stand on the first page. */
export const homeSections: ModalLoader<{ sections: HomeSections }, HomeSections> = () =>
  import('./pages/home-sections.page').then((m) => m.HomeSectionsPage);

/** Chooses what is added to a page. */
export const addContent: ModalLoader<
  { layout: PageLayout['layout']; hasBot: boolean },
  { contentType: BlockType | 'TAGS' }
> = () => import('./pages/add-content.page').then((m) => m.AddContentPopoverComponent);

/** Ticks what an article is about, among all that it could be. Closes with all of them. */
export const pageTags: ModalLoader<{ listAllTags: PageTag[] }, PageTag[]> = () =>
  import('./pages/page-tags-picker.page').then((m) => m.PageTagsPickerComponent);

/** Fill blocks of a page: buttons, documents, members. */
export const linksBlock: ModalLoader<{ linkBlock: BlockLink[] }, BlockLink[]> = () =>
  import('./pages/links-block.page').then((m) => m.LinkBlockEditorComponent);
export const documentsBlock: ModalLoader<{ documentsBlock: SiteDocument[] }, SiteDocument[]> = () =>
  import('./pages/documents-block.page').then((m) => m.DocumentUploadsComponent);
export const contactsBlock: ModalLoader<{ contactList: BlockContact[] }, BlockContact[]> = () =>
  import('./pages/contacts-block.page').then((m) => m.SiteContactsEditorComponent);

/** When and where a team trains. Closes with the list, and whether it was changed. */
export const editSessions: ModalLoader<
  { data: ContactLabel },
  { hasChanges: boolean; trainingTimes: TrainingTime[] }
> = () => import('./pages/edit-sessions.page').then((m) => m.EditSessionsComponent);

/** Puts the squad of a team in order. Closes with the new list. */
export const organiseSquad: ModalLoader<{ teamData: SquadPerson[] }, SquadPerson[]> = () =>
  import('./pages/organise-squad.page').then((m) => m.OrganiseSquadComponent);

/** An event's card on the site. Open it with `PublishEventLoaderService`. */
export const publishEvent: ModalLoader<{ openEvent: OpenEvent }, void> = () =>
  import('./pages/publish-event.page').then((m) => m.PublishEventPage);

/** Finds one among the pages of the club's website. */
export const pageFinder: ModalLoader<
  { fromManager?: boolean; currentUser?: CurrentUser; canWrite?: boolean },
  SitePage
> = () => import('./pages/page-finder.page').then((m) => m.PageFinderComponent);

/** Where a link of the site may lead. */
export const linkOptions: ModalLoader<
  { canBeSubMenu: boolean; noTarget: string; hidesTeams: boolean; hidesOutside: boolean },
  LinkTarget
> = () => import('./pages/link-options.page').then((m) => m.SelectOptionsComponent);

/** Adds or changes a sponsor, and saves it. */
export const addSponsor: ModalLoader<
  { sponsorData?: Sponsor; sponsorType: 'Headline' | 'Secondary'; fromVimbly: boolean },
  Sponsor
> = () => import('./pages/add-sponsor.page').then((m) => m.AddSponsorComponent);

/** The ways to publish the site. Open it with `PublishService`, like the list of what is being published. */
export const publishOptions: ModalLoader<
  { publishDueCount: number; publishedOnce: boolean; currentlyPublishing: boolean; ifDev: boolean },
  PublishChoice
> = () => import('./pages/publish-options.page').then((m) => m.PublishOptionsMenuComponent);

export const publishTasks: ModalLoader<
  { taskBehaviourSubject: BehaviorSubject<PublishTask[]>; over: BehaviorSubject<boolean> },
  void
> = () => import('./pages/publish-tasks.page').then((m) => m.PublishTaskModalComponent);

/** Takes the address of a film. Open it with `WebImagesService`. */
export const siteVideoLink: ModalLoader<object, SiteFilm> = () =>
  import('./pages/site-video-link.page').then((m) => m.SiteVideoLinkComponent);

/** How search engines see the site. */
export const seoReview: ModalLoader<object, void> = () =>
  import('./pages/seo-review.page').then((m) => m.SeoReviewComponent);

/** Where old addresses lead now. */
export const redirectMap: ModalLoader<object, void> = () =>
  import('./pages/redirect-map.page').then((m) => m.RedirectMapComponent);

/** The way to the club's own domain. */
export const launchSteps: ModalLoader<object, void> = () =>
  import('./pages/launch-steps.page').then((m) => m.LaunchProgressComponent);

/** A strip of the club's sponsors, for the newsfeed. */
export const newsfeedSponsors: PageLoader<{ currentClub: ClubRecord }> = () =>
  import('./components/newsfeed-sponsors.component').then((m) => m.NewsfeedSponsorsComponent);

/** The assistant's answers, for a popover. It closes with one of them and the role "send" or "edit". */
export const intentList: PageLoader<{ intents: readonly BotIntent[] }> = () =>
  import('./components/intent-list.component').then((m) => m.IntentListComponent);

/** Changes one of them, or without an id makes one. Closes with what a page keeps of it. */
export const faqChatbot: ModalLoader<
  { editIntentId: string; blockData: { isBlockEdit: boolean; blockData: FaqBlockData } | undefined },
  FaqBlockData
> = () => import('./pages/faq-chatbot.page').then((m) => m.FaqChatbotPage);

/** What the author of a page put into it. `openPage` opens another page of the same site. */
export const siteBlocks: PageLoader<{
  blocks: ContentBlock[];
  openPage: ((page: string) => unknown) | undefined;
}> = () => import('./components/site-blocks.component').then((m) => m.SiteBlocksComponent);

/** A page of a club's website as it reads within the app. */
export const pageReader: PageLoader<{
  page: SitePage;
  club: ClubRecord;
  siteSettings: SiteSettings;
  templateData: PageLayout | undefined;
  isGuide: boolean;
}> = () => import('./components/diy-content-reader.component').then((m) => m.DIYContentReaderComponent);

/** Asks the webmaster to feature an event or a page on the club's website. Closes with whether that was sent. */
export const requestFeature: ModalLoader<
  {
    event?: EventFixture;
    eventContactlabels?: ContactLabel[];
    page?: SitePage;
    currentClub: ClubRecord;
    currentUser: CurrentUser;
  },
  boolean
> = () => import('./pages/request-feature.page').then((m) => m.RequestFeatureComponent);

/** Decides on an item of the featured reel, and saves it. */
export const reelItem: ModalLoader<{ reel: WebsiteFeature }, WebsiteFeature> = () =>
  import('./pages/reel-item.page').then((m) => m.ReelItemComponent);

/** Turns a request to be featured down. Closes with whether that was done. */
export const denyFeature: ModalLoader<{ reel: WebsiteFeature; currentUser: CurrentUser }, true> = () =>
  import('./pages/deny-feature.page').then((m) => m.DenyFeatureComponent);
