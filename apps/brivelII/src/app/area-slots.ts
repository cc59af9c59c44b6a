import { InjectionToken, type Injector, type Type } from '@angular/core';
import type { ParamTarget } from '@app/chats/data/open-chat.service';
import type { SharedItem } from '@app/shared/data/share-to.service';
import type { GraphicFor } from '@app/vimbly/data/vimbly.service';
import type { ProductType } from '@common/product-type';
import type { Contact, ContactLabel, MembershipCheck } from '@common/wire/contacts';
import type { EventFixture } from '@common/wire/events';
import type { ClubMedia } from '@common/wire/media';
import type { ClubRecord } from '@common/wire/session';
import type { VimblyPost } from '@common/wire/vimbly';
import type { Observable } from 'rxjs';

/** Loads what it needs when it is called: `async (app) => app.get((await import('./data/x.service')).XService).sync()` */
export type Job<Result = unknown> = (app: Injector) => Promise<Result>;

/** Loads a component when it is first shown. It shows nothing while it has nothing to say. */
export type Panel = () => Promise<Type<unknown>>;

export interface MenuEntry {
  /** Key of its text. */
  label: string;
  /** Name of an Ionicon, and the icon itself. */
  icon: [name: string, svg: string];
  /** An address in the app, or what to do. */
  open: string | Job;
  /** Shown to everybody who is signed in, unless this says no. */
  shown?: Job<Observable<boolean>>;
  /** Also where the maker of posts is an app of its own. */
  inMaker?: true;
  /** What is counted on the portrait that opens the menu waits here. */
  hasBadge?: true;
}

/** The parts of the first page, from top to bottom. Each draws its own shape while it loads. */
export interface HomeSlots {
  /** The next events of the person and their family. */
  events?: Panel;
  /** Begins to read what the device keeps of them, before home is there. */
  readEvents?: Job;
  /** Rows and cards for who they concern: a form that is due, an offer to invite more members. */
  prompts?: Panel[];
  /** Shares the way into the club; shown to administrators while hardly anybody is there. */
  invite?: Panel;
  newsfeed?: Panel;
  /** The person's notifications, where a phone has them beside the dashboard. */
  notifications?: Panel;
  /** When the person pulls the page down; the tab's sync runs as well. */
  refresh?: Job;
  /** The club's own page, which stands beside all that on a wide window. */
  club?: Panel;
  /** A row below the events, with the id "quickLinksBut". */
  button?: Panel;
  /** Whether that button presses itself, as on an administrator's first day. */
  pressesItself?: Job<boolean>;
}

/** Long work that goes on while the person does something else. */
export interface ProgressSlots {
  /** Health data is read from the device. */
  fitnessLoading?: Job<Observable<boolean>>;
  /** What waits to be uploaded, and the list of it. */
  uploadsPending?: Job<Observable<readonly unknown[]>>;
  openUploads?: Job;
  /** "show-banner" while pictures and videos are uploaded, then "completed" or "failed". */
  mediaUpload?: Job<Observable<string>>;
  /** How many graphics are being made. */
  renders?: Job<Observable<number>>;
}

/** A graphic or a video, and where its picture is. */
export interface GeneratedPost {
  generatedClubMedia?: ClubMedia;
  directory: string;
  thumbnailFileName: string;
}

/** What home asks of the club's registration when a person enters. */
export interface RegistrationDesk {
  /** True once the person accepted what the club asks about their data. */
  checkForPrivacy(club: ClubRecord): Promise<boolean>;
  /** Forms that the person or a dependant still has to fill in. */
  regFormRequired: Observable<unknown[] | undefined>;
  /** Whether a member, or a child of theirs, has to answer something. */
  checkRegistrationRequired(userAccountId: number, club: ClubRecord): Promise<boolean | undefined>;
  openRegistrationForm(): Promise<void>;
}

/** What the club's own page shows of other areas. */
export interface ClubSlots {
  /** The club's events day by day. Takes the ids of teams as `contactLabelIds`; none stands for all. */
  calendar?: Panel;
}

/** What other areas show among the posts of the newsfeed. */
export interface FeedSlots {
  /** Whether there is something to buy for the person, now and after each change, and the card with it. */
  hasProducts?: Job<Observable<boolean>>;
  products?: Panel;
  leaderboard?: Panel;
  /** What the club advertises now. */
  advert?: Panel;
  sponsors?: Panel;
  /** Above the posts, for who it concerns: an offer to pay automatically. */
  prompts?: Panel[];
}

/** What a member's page shows of other areas. */
export interface MemberSlots {
  /**
   * The member's invoices, for who looks after the club's money. Takes `userAccountId`, `currentUser`, `adminSource`,
   * `currentClub`, `contactLabels`, `userAccount` (the member) and `invoices`.
   */
  payments?: Panel;
  /** What the member has played and scored. Takes `contact`. */
  stats?: Panel;
  /** The member's part in the fitness league. Takes `contact`. */
  fitness?: Panel;
  /** Whether the member has paid to be one. */
  membership?: (app: Injector, contact: Contact, labels: ContactLabel[]) => Promise<MembershipCheck>;
  /** Offers the ways to add a guardian or dependant. */
  addRelative?: (app: Injector, contact: Contact) => Promise<unknown>;
}

/** An explanation that the search finds. */
export interface HelpEntry {
  key: string;
  heading: string;
  description: string;
  /** Markup of its icon. */
  icon: string;
}

type Action<Does extends (...given: never[]) => unknown> = (
  app: Injector,
  ...given: Parameters<Does>
) => Promise<ReturnType<Does>>;

/**
 * What areas do for each other by name, and what they are given for it. A text or a menu may ask for the same through
 * `GotoPageService`.
 */
export interface AreaActions {
  addContact(): unknown;
  addEvent(): unknown;
  addGuardian(): unknown;
  appDesign(at?: { section: 'logo' | 'cover' }): unknown;
  brivelPay(): unknown;
  cleanJson(): unknown;
  clubDocuments(): unknown;
  demos(): unknown;
  editreport(url: string): unknown;
  fineMember(): unknown;
  homeClubFixtures(): unknown;
  homeTeams(): unknown;
  lotteryData(): unknown;
  makeGraphic(about?: GraphicFor): unknown;
  matchFee(of: ParamTarget): unknown;
  newPost(): unknown;
  oldBrivel(): unknown;
  olderApp(): unknown;
  openTeam(contactLabelId: number | string): unknown;
  openVimblyPreview(post: VimblyPost): unknown;
  /** On the club's own website; false when that was refused. */
  publishEvent(event: EventFixture): { htmlUrl: string } | boolean;
  quickLinks(type?: ProductType): unknown;
  registrationForm(): unknown;
  report(url: string): unknown;
  reportedPost(newsfeedPostId: number | string): unknown;
  resetFeatureReel(): unknown;
  resetSiteMenu(): unknown;
  resetSiteSettings(): unknown;
  reviewFees(of: ParamTarget): unknown;
  rewardsUserId(): unknown;
  roadMap(): unknown;
  sendNotifications(): unknown;
  shareClub(): unknown;
  shareToChat(item: SharedItem): unknown;
  shareToNewsfeed(item: SharedItem): unknown;
  startChat(): unknown;
  tickets(of: ParamTarget): unknown;
  waitingRoom(): unknown;
}

/**
 * What an area adds to the shell around the pages. Name it as `slots` in `<area>.routes.ts`;
 * the shell reads all of them with `inject(AREA_SLOTS)`.
 */
export interface AreaSlots {
  /** Once, when the app starts: services that listen from then on. */
  start?: Job;
  /** Once, when somebody is signed in and sees the first page: services that listen from then on. */
  onceSignedIn?: Job;
  /** After each sign-in, when home is there. They take turns, so that prompts don't pile up. */
  checks?: Job[];
  /** Asks a member under 18 for a guardian, in a club where there is none yet. */
  guardianPrompt?: Job;
  /** By the name of a tab ("chats"): what brings it up to date when a person turns to it. */
  syncs?: Record<string, Job>;
  /** How many things it counts: for a tab by its name, as "profile" what the person owes, as "unsent" what waits. */
  badges?: Record<string, Job<Observable<number>>>;
  /** In the strip on top of a wide window, such as the search. */
  tools?: Panel[];
  /** What the bell in that strip opens. */
  notifications?: Panel;
  /** What the area shows on the first page. */
  home?: HomeSlots;
  club?: ClubSlots;
  feed?: FeedSlots;
  member?: MemberSlots;
  /**
   * Lists what is found for a text, in the headers of the pages. Takes `text`, `currentTab`, and the functions
   * `setTerm`, for a text that was chosen, and `close`.
   */
  search?: Panel;
  help?: Job<Observable<readonly HelpEntry[]>>;
  progress?: ProgressSlots;
  registration?: Job<RegistrationDesk>;
  /** Posts that were made of the club's pictures and videos; the media library shows them too. */
  generatedMedia?: Job<GeneratedPost[]>;
  /** Opens the chat with the product's support. */
  support?: Job;
  actions?: { [Name in keyof AreaActions]?: Action<AreaActions[Name]> };
  /** Whether an administrator is so new that the button with their tools greets them. */
  greetsAdministrator?: Job<boolean>;
  /** In a line of their own above the pages, while they have something to say. */
  banners?: Panel[];
  /** Another of them, which says why nothing new comes: it has to be here before the connection is lost. */
  offLine?: Panel;
  /** Over every page: progress in a corner, hidden frames. */
  panels?: Panel[];
  /** In the side menu. */
  menu?: MenuEntry[];
}

export const AREA_SLOTS = new InjectionToken<AreaSlots[]>('AREA_SLOTS');

/** Nothing where no area does it. */
export function actionOf<Name extends keyof AreaActions>(
  slots: readonly AreaSlots[],
  name: Name,
): NonNullable<AreaSlots['actions']>[Name] {
  return slots.find(({ actions }) => actions?.[name])?.actions?.[name];
}
