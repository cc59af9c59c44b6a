import type { Modal, StackPage } from '@app/shared/modal.service';
import type { ContactLabel } from '@common/wire/contacts';
import type { EventFixture } from '@common/wire/events';
import type { ClubRecord, CurrentUser } from '@common/wire/session';
import type {
  BotIntent,
  ContentBlock,
  FaqBlockData,
  PageLayout,
  SitePage,
  SiteSettings,
} from '@common/wire/website';
import type { ReaderItem } from './data/content-reader.service';

// What other areas may open here.

/** The club's articles, one beside the other. Open it with `ContentReaderService`. */
export const contentReader: Modal<
  { content: ReaderItem[]; initialIndex: number; currentClub: ClubRecord; siteSettings: SiteSettings },
  void
> = () => import('./pages/content-reader.page').then((m) => m.ContentReaderModalComponent);

/** Makes the record of a new page; with `createNews` that of an article. */
export const createPage = undefined as
  Modal<{ createNews?: boolean; clearPage?: boolean; currentClub: ClubRecord }, SitePage> | undefined;

/** Writes the text of a page. */
export const pageEditor = undefined as Modal<{ webPage: SitePage }, unknown> | undefined;

/** Finds one among the pages of the club's website. */
export const pageFinder = undefined as
  Modal<{ fromManager: boolean; currentUser: CurrentUser }, SitePage> | undefined;

/** A strip of the club's sponsors, for the newsfeed. */
export const newsfeedSponsors: StackPage<{ currentClub: ClubRecord }> = () =>
  import('./components/newsfeed-sponsors.component').then((m) => m.NewsfeedSponsorsComponent);

/** The assistant's answers, for a popover. It closes with one of them and the role "send" or "edit". */
export const intentList: StackPage<{ intents: readonly BotIntent[] }> = () =>
  import('./components/intent-list.component').then((m) => m.IntentListComponent);

/** Changes one of them. */
export const faqChatbot: Modal<
  { editIntentId: string; blockData: { isBlockEdit: boolean; blockData: FaqBlockData } | undefined },
  void
> = () => import('./pages/faq-chatbot.page').then((m) => m.FaqChatbotPage);

/** What the author of a page put into it. `openPage` opens another page of the same site. */
export const siteBlocks: StackPage<{
  blocks: ContentBlock[];
  openPage: ((page: string) => unknown) | undefined;
}> = () => import('./components/site-blocks.component').then((m) => m.SiteBlocksComponent);

/** A page as it reads within the app. */
export const siteArticle: StackPage<{
  page: SitePage;
  club: ClubRecord;
  siteSettings: SiteSettings;
  templateData: PageLayout | undefined;
}> = () => import('./components/site-article.component').then((m) => m.SiteArticleComponent);

/** Asks the webmaster to feature an event or a page on the club's website. Closes with whether that was sent. */
export const requestFeature: Modal<
  {
    event?: EventFixture;
    eventContactlabels?: ContactLabel[];
    page?: SitePage;
    currentClub: ClubRecord;
    currentUser: CurrentUser;
  },
  boolean
> = () => import('./pages/request-feature.page').then((m) => m.RequestFeatureComponent);
