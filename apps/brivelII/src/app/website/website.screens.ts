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
import type { LinkedVideo } from './data/site-video';
import type { SquadPerson } from './data/team-squad';
import type { TemplateChoice } from './data/template-choice';
import type { OpenEvent } from './render/site-open-event.service';

export type { OpenEvent };

// Modals and components that other areas can use.

/** Lets the reader swipe through the club's articles. Use `ContentReaderService` to open it. */
export const contentReader: ModalLoader<
  { content: ReaderItem[]; initialIndex: number; currentClub: ClubRecord },
  void
> = () => import('./pages/content-reader.page').then((m) => m.ContentReaderModalComponent);

/**
 * Creates a page or edits its title, address and description. If `createNews` is true, it is an article. Returns the
 * saved page.
 */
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

/** Lets the webmaster choose the template of a page. */
export const selectTemplate: ModalLoader<
  { anchorText: string; pageName: string; currentClub: ClubRecord; pageData?: SitePage },
  TemplateChoice
> = () => import('./pages/select-template.page').then((m) => m.SelectTemplateComponent);

/** Lets the webmaster select or upload pictures for the website. With `singleImage`, only one can be selected. */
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

/** Creates or edits an entry of the website's menu. */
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

/** Lets the webmaster choose whether the website's menu is above the pages or beside them. Returns true for above. */
export const menuSettings: ModalLoader<{ horizontal: boolean }, boolean> = () =>
  import('./pages/menu-settings.page').then((m) => m.MenuSettingsComponent);

/** Edits and saves the text of a page. Returns whether anything was changed. */
export const pageEditor: ModalLoader<{ webPage: SitePage }, boolean> = () =>
  import('./pages/page-editor.page').then((m) => m.DiyLayoutOnePage);

/** Edits and saves the home page. Returns whether anything was changed. */
export const homeEditor: ModalLoader<{ page: SitePage; club: ClubRecord }, boolean> = () =>
  import('./pages/website-home-editor.page').then((m) => m.WebsiteHomeEditorPage);

/** Lets the webmaster choose the teams whose matches are shown on the home page. */
export const homeSections: ModalLoader<{ sections: HomeSections }, HomeSections> = () =>
  import('./pages/home-sections.page').then((m) => m.HomeSectionsPage);

/** Lets the webmaster choose what to add to a page, such as a text or a table. */
export const addContent: ModalLoader<
  { layout: PageLayout['layout']; hasBot: boolean },
  { contentType: BlockType | 'TAGS' }
> = () => import('./pages/add-content.page').then((m) => m.AddContentPopoverComponent);

/** Lets the author select the tags of an article. Returns all tags, with `tagsChecked` for the selected ones. */
export const pageTags: ModalLoader<{ listAllTags: PageTag[] }, PageTag[]> = () =>
  import('./pages/page-tags-picker.page').then((m) => m.PageTagsPickerComponent);

/** Edits a block with link buttons, and returns the new list of links. */
export const linksBlock: ModalLoader<{ linkBlock: BlockLink[] }, BlockLink[]> = () =>
  import('./pages/links-block.page').then((m) => m.LinkBlockEditorComponent);

/** Edits a block with documents, and returns the new list of documents. */
export const documentsBlock: ModalLoader<{ documentsBlock: SiteDocument[] }, SiteDocument[]> = () =>
  import('./pages/documents-block.page').then((m) => m.DocumentUploadsComponent);

/** Edits a block with members and their contact details, and returns the new list. */
export const contactsBlock: ModalLoader<{ contactList: BlockContact[] }, BlockContact[]> = () =>
  import('./pages/contacts-block.page').then((m) => m.SiteContactsEditorComponent);

/** Edits a team's training times. Returns the list, and whether it was changed. */
export const editSessions: ModalLoader<
  { data: ContactLabel },
  { hasChanges: boolean; trainingTimes: TrainingTime[] }
> = () => import('./pages/edit-sessions.page').then((m) => m.EditSessionsComponent);

/** Edits the order of a team's squad. Returns the new list. */
export const organiseSquad: ModalLoader<{ teamData: SquadPerson[] }, SquadPerson[]> = () =>
  import('./pages/organise-squad.page').then((m) => m.OrganiseSquadComponent);

/** Shows an event the way it appears on the website. Use `PublishEventLoaderService` to open it. */
export const publishEvent: ModalLoader<{ openEvent: OpenEvent }, void> = () =>
  import('./pages/publish-event.page').then((m) => m.PublishEventPage);

/** Lets the person search for a page of the website. */
export const pageFinder: ModalLoader<
  { fromManager?: boolean; currentUser?: CurrentUser; canWrite?: boolean },
  SitePage
> = () => import('./pages/page-finder.page').then((m) => m.PageFinderComponent);

/** Lets the webmaster choose the page or the web address that a link leads to. */
export const linkOptions: ModalLoader<
  { canBeSubMenu: boolean; noTarget: string; hidesTeams: boolean; hidesOutside: boolean },
  LinkTarget
> = () => import('./pages/link-options.page').then((m) => m.SelectOptionsComponent);

/** Creates or edits a sponsor, and saves it. */
export const addSponsor: ModalLoader<
  { sponsorData?: Sponsor; sponsorType: 'Headline' | 'Secondary'; fromVimbly: boolean },
  Sponsor
> = () => import('./pages/add-sponsor.page').then((m) => m.AddSponsorComponent);

/** Lets the webmaster choose how much of the website to publish. `PublishService` opens it. */
export const publishOptions: ModalLoader<
  {
    publishDueCount: number;
    changedTitles: string[];
    publishedOnce: boolean;
    currentlyPublishing: boolean;
    ifDev: boolean;
  },
  PublishChoice
> = () => import('./pages/publish-options.page').then((m) => m.PublishOptionsMenuComponent);

/** Shows the progress of publishing. `PublishService` opens it. */
export const publishTasks: ModalLoader<
  { taskBehaviourSubject: BehaviorSubject<PublishTask[]>; over: BehaviorSubject<boolean> },
  void
> = () => import('./pages/publish-tasks.page').then((m) => m.PublishTaskModalComponent);

/** Asks for the address of a video on YouTube or Vimeo. Use `WebImagesService` to open it. */
export const siteVideoLink: ModalLoader<object, LinkedVideo> = () =>
  import('./pages/site-video-link.page').then((m) => m.SiteVideoLinkComponent);

/** Lists how the pages appear in search engines. */
export const seoReview: ModalLoader<object, void> = () =>
  import('./pages/seo-review.page').then((m) => m.SeoReviewComponent);

/** Edits the redirects from old addresses. */
export const redirectMap: ModalLoader<object, void> = () =>
  import('./pages/redirect-map.page').then((m) => m.RedirectMapComponent);

/** Guides the webmaster through moving the website to the club's own domain. */
export const launchSteps: ModalLoader<object, void> = () =>
  import('./pages/launch-steps.page').then((m) => m.LaunchProgressComponent);

/** Shows the club's sponsors in the newsfeed. */
export const newsfeedSponsors: PageLoader<{ currentClub: ClubRecord }> = () =>
  import('./components/newsfeed-sponsors.component').then((m) => m.NewsfeedSponsorsComponent);

/** One of the chatbot's prepared answers, and what to do with it. */
export interface IntentChoice {
  intent: BotIntent;
  action: 'send' | 'edit';
}

/** Lists the chatbot's prepared answers. Closes with the choice. */
export const intentList: ModalLoader<{ intents: readonly BotIntent[] }, IntentChoice> = () =>
  import('./components/intent-list.component').then((m) => m.IntentListComponent);

/**
 * Edits the chatbot's answer with the id `editIntentId`, or creates one if the id is empty. Returns the data to store
 * on the page.
 */
export const faqChatbot: ModalLoader<
  { editIntentId: string; blockData: { isBlockEdit: boolean; blockData: FaqBlockData } | undefined },
  FaqBlockData
> = () => import('./pages/faq-chatbot.page').then((m) => m.FaqChatbotPage);

/** Shows the blocks of a page. `openPage` opens another page of the same website. */
export const siteBlocks: PageLoader<{
  blocks: ContentBlock[];
  openPage: ((page: string) => unknown) | undefined;
}> = () => import('./components/site-blocks.component').then((m) => m.SiteBlocksComponent);

/** Shows a page of a club's website within the app. */
export const pageReader: PageLoader<{
  page: SitePage;
  club: ClubRecord;
  siteSettings: SiteSettings;
  templateData: PageLayout | undefined;
  isGuide: boolean;
}> = () => import('./components/diy-content-reader.component').then((m) => m.DIYContentReaderComponent);

/**
 * Lets a member ask the webmaster to feature an event or a page on the home page. Returns true if the request was sent.
 */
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

/** Edits and saves an event or a page that is featured on the website's home page. */
export const reelItem: ModalLoader<{ reel: WebsiteFeature }, WebsiteFeature> = () =>
  import('./pages/reel-item.page').then((m) => m.ReelItemComponent);

/** Lets the webmaster reject a member's request to feature an event or a page. Returns true if it was rejected. */
export const denyFeature: ModalLoader<{ reel: WebsiteFeature; currentUser: CurrentUser }, true> = () =>
  import('./pages/deny-feature.page').then((m) => m.DenyFeatureComponent);
