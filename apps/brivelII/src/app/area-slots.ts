import { InjectionToken, type Injector, type Type } from '@angular/core';
import type { ParamTarget } from '@app/home/data/open-chat.service';
import type { SharedItem } from '@app/shared/data/share-to.service';
import type { GraphicSubject } from '@app/vimbly/data/vimbly.service';
import type { ProductType } from '@common/product-type';
import type { Contact, ContactLabel, MembershipCheck } from '@common/wire/contacts';
import type { EventFixture } from '@common/wire/events';
import type { ClubMedia } from '@common/wire/media';
import type { ClubRecord } from '@common/wire/session';
import type { VimblyPost } from '@common/wire/vimbly';
import type { Observable } from 'rxjs';

/** A function that one area offers to another one. It loads its code only when it is called. */
export type Job<Result = unknown> = (app: Injector) => Promise<Result>;

/** Loads the component that an area shows in a slot. The component is empty while it has nothing to show. */
export type Panel = () => Promise<Type<unknown>>;

export interface MenuEntry {
  /** The key of the text. */
  label: string;
  /** The name of an icon from Ionicons, and its SVG. */
  icon: [name: string, svg: string];
  /** The address of a page in the app, or a function to call. */
  open: string | Job;
  /** Whether the entry is visible. Without this function, everybody who is signed in sees it. */
  isVisible?: Job<Observable<boolean>>;
  /** Shows the entry also in the separate app for Vimbly. */
  isInVimblyApp?: true;
  /** Shows how many payments the person still has to make. The button that opens the menu shows the same number. */
  hasBadge?: true;
}

/** The parts of home, from top to bottom. Each part shows a skeleton while it loads. */
export interface HomeSlots {
  /** The next events of the person and their family. */
  events?: Panel;
  /** Reads the events from the device in advance, while home is still loading. */
  readEvents?: Job;
  /** Rows and cards that only some people see, such as a form to fill in, or an offer to invite more members. */
  prompts?: Panel[];
  /**
   * Offers to share the link with which people join the club. Administrators see it while the club has hardly any
   * members.
   */
  invite?: Panel;
  newsfeed?: Panel;
  /** The person's notifications. On a phone, they are beside the dashboard. */
  notifications?: Panel;
  /** Called when the person pulls the page down, together with the tab's sync. */
  refresh?: Job;
  /** The club's own page. Only a wide screen shows it on home. */
  club?: Panel;
  /** A row below the events. The row is a button with the id "quickLinksBut". */
  button?: Panel;
  /** Whether the app presses the button "quickLinksBut" by itself, as on an administrator's first day. */
  opensByItself?: Job<boolean>;
}

/** Long work that continues in the background. */
export interface ProgressSlots {
  /** True while health data is being read from the device. */
  fitnessLoading?: Job<Observable<boolean>>;
  /** The files that wait to be uploaded. `openUploads` opens their list. */
  uploadsPending?: Job<Observable<readonly unknown[]>>;
  openUploads?: Job;
  /** The upload of pictures and videos: "show-banner" while it is running, and then "completed" or "failed". */
  mediaUpload?: Job<Observable<string>>;
  /** The number of graphics that are being made. */
  renders?: Job<Observable<number>>;
}

/** A finished graphic or video, and the place of its preview image. */
export interface GeneratedPost {
  generatedClubMedia?: ClubMedia;
  directory: string;
  thumbnailFileName: string;
}

/** What home needs from the area `registration` when a person opens a club. */
export interface RegistrationDesk {
  /** Resolves to true when the person has accepted what the club asks about their data. */
  checkForPrivacy(club: ClubRecord): Promise<boolean>;
  /** The forms that the person or a dependant still has to fill in. */
  regFormRequired: Observable<unknown[] | undefined>;
  /** Whether a member or one of their children has to answer questions of the club. */
  checkRegistrationRequired(userAccountId: number, club: ClubRecord): Promise<boolean | undefined>;
  openRegistrationForm(): Promise<void>;
}

/** The parts of the club's own page that come from other areas. */
export interface ClubSlots {
  /** The club's events, day by day. Its input `contactLabelIds` has the ids of teams. An empty list stands for all. */
  calendar?: Panel;
}

/** What other areas show among the posts of the newsfeed. */
export interface FeedSlots {
  /** Whether the club sells something that the person can buy. */
  hasProducts?: Job<Observable<boolean>>;
  products?: Panel;
  leaderboard?: Panel;
  /** The club's current advertisement. */
  advert?: Panel;
  sponsors?: Panel;
  /** Cards above the posts that only some people see, such as an offer to pay automatically. */
  prompts?: Panel[];
}

/** Where a member's page was opened, if this changes what the page offers. */
export type AdminSource =
  '' | 'membersCenter' | 'paymentsCenter' | 'selectionManager' | 'teamPayments' | 'allocate' | 'eventDetail';

/** The parts of a member's page that come from other areas. */
export interface MemberSlots {
  /**
   * The member's invoices, for people who manage the club's payments. Its inputs are `userAccountId`, `currentUser`,
   * `adminSource`, `currentClub`, `contactLabels`, `userAccount` (the member) and `invoices`.
   */
  payments?: Panel;
  /** The member's matches and scores. Its input is `contact`. */
  stats?: Panel;
  /** The member's part in the fitness league. Its input is `contact`. */
  fitness?: Panel;
  /** Whether the member has paid for their membership. */
  membership?: (app: Injector, contact: Contact, labels: ContactLabel[]) => Promise<MembershipCheck>;
  /** Offers the ways to add a guardian or dependant. */
  addRelative?: (app: Injector, contact: Contact) => Promise<unknown>;
}

/** The parts of an event's page that come from other areas. They can inject its `EventViewService`. */
export interface EventSlots {
  /**
   * Lets the family check in at the venue. Its inputs are `event`, `availabilityViewsRequired` (the members of the
   * family), and `visits`: when this number changes, the check-ins are loaded again.
   */
  checkIn?: Panel;
  /** The report about the event on the club's website. */
  report?: Panel;
}

/** A help text that the search can find. */
export interface HelpEntry {
  key: string;
  heading: string;
  description: string;
  /** The SVG of the icon. */
  icon: string;
}

/** An action as an area implements it: with the injector as its first parameter, and asynchronous. */
type AreaAction<Action extends (...parameters: never[]) => unknown> = (
  app: Injector,
  ...parameters: Parameters<Action>
) => Promise<ReturnType<Action>>;

/**
 * The functions that areas offer to each other by name, with their parameters. Texts and menus can call them through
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
  makeGraphic(about?: GraphicSubject): unknown;
  matchFee(of: ParamTarget): unknown;
  newPost(): unknown;
  oldBrivel(): unknown;
  olderApp(): unknown;
  openTeam(contactLabelId: number | string): unknown;
  openVimblyPreview(post: VimblyPost): unknown;
  /** Publishes an event on the club's own website. Returns false if this is refused. */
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
 * What an area adds to the rest of the app. Name it as `slots` in `<area>.routes.ts`. `inject(AREA_SLOTS)` returns the
 * slots of all areas.
 */
export interface AreaSlots {
  /** Runs once when the app starts, for services that have to listen from then on. */
  start?: Job;
  /** Runs once when somebody is signed in and sees the first page, for services that have to listen from then on. */
  onceSignedIn?: Job;
  /**
   * Functions that run after each sign-in when home is visible, for example to ask the person something. They run one
   * after another, so that two questions never appear at the same time.
   */
  checks?: Job[];
  /** Asks a member under 18 for a guardian if they have none in this club. */
  guardianPrompt?: Job;
  /** Functions that update the data of a tab when the person opens it. The keys are the names of tabs, such as "chats". */
  syncs?: Record<string, Job>;
  /**
   * Numbers on tabs and buttons, such as the unread chats. The keys are the names of the tabs. "profile" is for the
   * payments that the person has to make, and "unsent" for messages that haven't been sent yet.
   */
  badges?: Record<string, Job<Observable<number>>>;
  /** Tools in the bar at the top of a wide screen, such as the search. */
  tools?: Panel[];
  /** The person's notifications. On a wide screen, a bell at the top opens them. */
  notifications?: Panel;
  home?: HomeSlots;
  club?: ClubSlots;
  feed?: FeedSlots;
  member?: MemberSlots;
  event?: EventSlots;
  /** Invites people to raise money for the club by shopping. It is on home and on the pages of events. */
  rewardsAdvert?: Panel;
  /**
   * The search results in the headers of the pages. Its inputs are `text`, `currentTab`, and two functions: `setTerm`,
   * for a suggestion that the person has chosen, and `close`.
   */
  search?: Panel;
  help?: Job<Observable<readonly HelpEntry[]>>;
  progress?: ProgressSlots;
  registration?: Job<RegistrationDesk>;
  /** Finished posts with the club's pictures and videos. The media library shows them, too. */
  generatedMedia?: Job<GeneratedPost[]>;
  /** Opens the chat with the app's support staff. */
  support?: Job;
  actions?: { [Name in keyof AreaActions]?: AreaAction<AreaActions[Name]> };
  /** Whether the button with the club's tools greets a new administrator. */
  greetsAdministrator?: Job<boolean>;
  /** Short messages above the pages, such as a warning. Each is only visible while there is something to say. */
  banners?: Panel[];
  /** The banner for a missing connection. It is loaded early, because later there may be no connection to load it. */
  offLine?: Panel;
  /** Components over every page, such as the progress in a corner, or hidden frames. */
  panels?: Panel[];
  /** Entries in the side menu. */
  menu?: MenuEntry[];
}

export const AREA_SLOTS = new InjectionToken<AreaSlots[]>('AREA_SLOTS');

/** Finds the function that an area offers by this name. Returns undefined if no area does. */
export function actionOf<Name extends keyof AreaActions>(
  slots: readonly AreaSlots[],
  name: Name,
): NonNullable<AreaSlots['actions']>[Name] {
  const slotsWithAction = slots.find(({ actions }) => actions?.[name]);
  return slotsWithAction?.actions?.[name];
}
