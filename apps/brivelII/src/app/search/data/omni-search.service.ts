import { inject, Injectable, Injector } from '@angular/core';
import { AREA_SLOTS, type HelpEntry } from '@app/area-slots';
import { isOwnBroadcast } from '@app/chats/data/chat-list';
import { ChatService } from '@app/chats/data/chat.service';
import { isSent } from '@app/chats/data/message-merge';
import { plainText } from '@app/chats/data/message-text';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { ContactLabelUtilsService, type TeamListEntry } from '@app/contacts/data/contact-label-utils.service';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { ContactsListService } from '@app/contacts/data/contacts-list.service';
import { AnalyticsService } from '@app/platform/data/analytics.service';
import { LanguageService } from '@app/platform/data/language.service';
import { ResolutionService } from '@app/platform/data/resolution.service';
import { yieldToBrowser } from '@app/platform/data/yield-to-browser';
import { RightsService } from '@app/session/data/rights.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { lazyStream } from '@app/shared/data/lazy-stream';
import { isDeletedMessage } from '@common/conversations';
import { Environment } from '@common/environment';
import { fullName, isLive, labelsById } from '@common/members';
import type { Rights } from '@common/rights';
import { type Conversation, type ConversationMessage, POLL_TIME_MESSAGE } from '@common/wire/chats';
import type { BrivelSettings, Contact, ContactLabel, RecentSearches } from '@common/wire/contacts';
import {
  BehaviorSubject,
  combineLatest,
  debounce,
  filter,
  from,
  map,
  merge,
  type Observable,
  of,
  startWith,
  type Subscription,
  switchMap,
  take,
  takeUntil,
  timer,
} from 'rxjs';
import { withKey, withoutOld, withTerm } from './recent-searches';
import { QueryError, type SearchDocument, SearchIndex } from './search-index';
import {
  appPages,
  type HelpRecord,
  managerShortcuts,
  pageKey,
  type PageRecord,
  teamPages,
  toolPages,
} from './search-pages';

/** The index is made anew so long after the last change of what is in it. */
const QUIET = 2000;
/** What isn't known by then is left out at first. */
const PATIENCE = 300;
/** So long a search that found nothing waits for what isn't there yet. */
const WHOLE = 10_000;
/** Without a search for so long, it is dropped: it costs memory in a large club. */
const UNUSED = 40_000;
/** The screen is free again after so many milliseconds of work on it. */
const SLICE = 8;
/** With fewer finds, the search looks less strictly. */
const ENOUGH = 3;
const LARGE = 2500;
/** So many of the newest messages can be found. */
const RECENT = 2000;

/** A find, by what it is. */
export type Found =
  | { type: 'contact'; ref: string; data: Contact }
  | { type: 'page'; ref: string; data: PageRecord }
  | { type: 'helpCenter'; ref: string; data: HelpRecord }
  | { type: 'chat'; ref: string; data: Conversation }
  | { type: 'message'; ref: string; data: ConversationMessage; extraData: Conversation };

export interface SearchResults {
  /** The best first; empty when nothing was found, or asked. */
  autoComplete: Found[];
  /** The text that was searched; empty while there is too little of it. */
  searchTerm: string;
  isManager: boolean;
  /** The index isn't there yet. The same search is done once it is. */
  notReady?: boolean;
}

/** What is offered before anything is typed. */
export interface Suggestions {
  recent: { keys: Found[]; terms: string[] };
  teams: TeamListEntry[];
  manager: PageRecord[];
  /** Nothing of the club was looked at yet. */
  notReady?: boolean;
}

interface Sources {
  contacts: Contact[];
  labels: ContactLabel[];
  conversations: Conversation[];
  help: readonly HelpEntry[];
  rights: Rights;
  isWhole: boolean;
}

const nothing: SearchResults = { autoComplete: [], searchTerm: '', isManager: false };
const unknown: Suggestions = { recent: { keys: [], terms: [] }, teams: [], manager: [], notReady: true };

/** Finds members, teams, chats, pages and help of the current club while a person types, also without a connection. */
@Injectable({ providedIn: 'root' })
export class OmniSearchService {
  private readonly account = inject(UserAccountService);
  private readonly analytics = inject(AnalyticsService);
  private readonly addressBook = inject(AddressBookService);
  private readonly chats = inject(ChatService);
  private readonly injector = inject(Injector);
  private readonly labels = inject(ContactLabelService);
  private readonly language = inject(LanguageService);
  private readonly resolution = inject(ResolutionService);
  private readonly labelUtils = inject(ContactLabelUtilsService);

  private readonly found = new BehaviorSubject<SearchResults>(nothing);
  private readonly offered = new BehaviorSubject(unknown);
  readonly results: Observable<SearchResults> = this.found;
  readonly suggestions: Observable<Suggestions> = this.offered;

  private readonly sources: Observable<Sources>;
  private following?: Subscription;
  /** What the index is being made of. */
  private building?: Sources;
  private index?: SearchIndex;
  /** Apart, since any word of a search, or one like it, stands in too many of them. */
  private messages = new SearchIndex();
  private byRef = new Map<string, Found>();
  /** Members and chats are in it; on a device that has just been signed in they come last. */
  private isWhole = false;
  private isManager = false;
  private rights?: Rights;
  private teams: TeamListEntry[] = [];
  private currentSearchTerm = '';
  private unused?: ReturnType<typeof setTimeout>;

  constructor() {
    const help = inject(AREA_SLOTS).find((slot) => slot.help)?.help;
    this.sources = combineLatest({
      contacts: soon(
        combineLatest([
          inject(ContactsListService).viewContacts,
          this.addressBook.full2022AddressBookReady,
        ]).pipe(map(([contacts, complete]) => (complete ? contacts : undefined))),
      ),
      labels: soon(this.labels.currentContactLabels).pipe(map((labels) => labels.filter(isLive))),
      conversations: this.chats
        .getViewConversations()
        .pipe(map((chats) => chats?.filter((chat) => !isOwnBroadcast(chat)) ?? [])),
      help: (help ? lazyStream(help, this.injector) : of([])).pipe(startWith([])),
      rights: inject(RightsService).changes,
      isWhole: merge(
        combineLatest([this.addressBook.full2022AddressBookReady, this.chats.chatsReady2022]).pipe(
          filter((ready) => ready.every(Boolean)),
        ),
        timer(WHOLE),
      ).pipe(
        take(1),
        map(() => true),
        startWith(false),
      ),
    });
    // What was found in one club is no business of the next.
    this.account.clubService.currentClubChanges.subscribe(() => {
      this.drop();
      this.offered.next(unknown);
    });
  }

  /** Called when a person turns to a search bar. With an empty text it forgets what was found before. */
  buildIndex(term?: string): void {
    if (term === '') {
      this.found.next(nothing);
    }
    this.clearUpin60();
    if (this.following) return;
    this.following = this.sources
      .pipe(
        // Who waits for members or chats gets them at once.
        debounce(() => timer(this.isWhole ? QUIET : 0)),
        switchMap((sources) => from(this.build(sources))),
      )
      .subscribe();
  }

  /** Searches for what was typed so far. */
  autoComplete(text: string): void {
    const { isManager } = this;
    this.clearUpin60();
    if (text.trim().length < 2) {
      this.currentSearchTerm = '';
      this.found.next({ ...nothing, isManager });
      return;
    }

    this.currentSearchTerm = text;
    if (!this.index) {
      this.buildIndex();
      this.found.next({ ...nothing, isManager, notReady: true });
      return;
    }

    const autoComplete = this.search(this.index, text).flatMap((ref) => this.byRef.get(ref) ?? []);
    const notReady = !autoComplete.length && !this.isWhole;
    this.found.next({ autoComplete, isManager, searchTerm: text.replace(/\s+/g, ' '), notReady });
  }

  /** Remembers what the person opened, except chats. */
  insertToRecentSearches(key: string): void {
    const { autoComplete } = this.found.value;
    const recent = this.recentSearches();
    const keys = /^(vc|hc|page)_/.test(key) ? withKey(recent.keys, key) : recent.keys;
    const worthIt = this.currentSearchTerm.length > 5 && autoComplete.length > 3;
    const terms = worthIt ? withTerm(recent.terms, this.currentSearchTerm) : recent.terms;
    this.updateSavedRecentSearches({ keys, terms });
    this.setSuggestedRecent();
  }

  private search(index: SearchIndex, text: string): string[] {
    const refs = new Set<string>();
    const add = (matches: { ref: string }[]) => matches.forEach(({ ref }) => refs.add(ref));
    try {
      const query = queryOf(text);
      add(index.search(query));
      if (refs.size < ENOUGH) {
        add(index.search(text));
      }
      if (refs.size < ENOUGH) {
        add(index.searchNearly(text));
      }
      add(this.messages.search(query));
    } catch (error) {
      // What was found until then stands.
      if (!(error instanceof QueryError)) throw error;
    }
    return [...refs];
  }

  /** Works in slices, so that typing goes on meanwhile. A search sees the old index until the new one is whole. */
  private async build(sources: Sources): Promise<void> {
    const { contacts, labels, help, rights } = sources;
    this.building = sources;
    // Home has only its own.
    await this.language.loadAllTexts();
    const conversations = await this.chats.withNewest(sources.conversations, RECENT);
    if (this.building !== sources) return;

    const index = new SearchIndex();
    const messages = new SearchIndex();
    const byRef = new Map<string, Found>();
    const names = labelsById(labels);
    const user = this.account.getCurrentUser();
    this.isManager = rights.isManager;
    this.rights = rights;
    this.teams = labels.length ? this.labelUtils.buildUserTeamList(this.labels, labels, user) : [];

    let since = performance.now();
    for (const [document, found] of this.documents(contacts, names, conversations, help)) {
      (found.type === 'message' ? messages : index).add(document);
      byRef.set(document.repoId, found);
      if (performance.now() - since < SLICE) continue;
      await yieldToBrowser();
      // Dropped, or something newer is being taken up.
      if (this.building !== sources) return;
      since = performance.now();
    }

    this.index = index;
    this.messages = messages;
    this.byRef = byRef;
    this.isWhole = sources.isWhole;
    const counted = index.size - conversations.length;
    if (counted > LARGE) {
      this.analytics.emitEvent('largeSearchFrame', `userId${user.userAccountId}`, `indexCount_${counted}`);
    }
    this.setSuggestedRecent();
    if (this.currentSearchTerm) {
      this.autoComplete(this.currentSearchTerm);
    }
  }

  private *documents(
    contacts: Contact[],
    labels: ReadonlyMap<number, ContactLabel>,
    conversations: Conversation[],
    help: readonly HelpEntry[],
  ): Generator<[SearchDocument, Found]> {
    for (const data of contacts) {
      const ref = `vc_${data.userAccountId}`;
      const teams = data.addressLabels.flatMap((place) => {
        const label = isLive(place) && labels.get(place.contactLabelId);
        return label ? label.name : [];
      });
      const document = {
        repoId: ref,
        title: fullName(data),
        body: teams.join(', '),
        body2: this.officeOf(data),
      };
      yield [document, { type: 'contact', ref, data }];
    }
    for (const data of this.pages([...labels.values()])) {
      const ref = pageKey(data);
      const title = this.heading(data);
      yield [
        { repoId: ref, title, body: data.altNames, body2: '' },
        { type: 'page', ref, data },
      ];
    }
    for (const data of this.helpRecords(help)) {
      const ref = `hc_${data.id}`;
      yield [
        { repoId: ref, title: data.heading, body: data.des, body2: '' },
        { type: 'helpCenter', ref, data },
      ];
    }
    const talks: Conversation[] = [];
    for (const conversation of conversations) {
      const ref = `con_${conversation.conversationId}`;
      const others = this.othersIn(conversation);
      const data = {
        ...conversation,
        title: conversation.title || others.join(', '),
        conUsers: others.length > 1 ? others.join(', ') : (conversation.latestMessage?.message ?? ''),
      };
      const document = {
        repoId: ref,
        title: data.title,
        body: others.length > 1 ? others.join(', ') : data.title,
        body2: conversation.chatType ?? '',
      };
      talks.push(data);
      yield [document, { type: 'chat', ref, data }];
    }
    for (const [data, extraData] of recentMessages(talks)) {
      const ref = `message_${data.conversationMessageId}`;
      const message = plainText(data.message);
      yield [
        { repoId: ref, title: message, body: '', body2: '' },
        { type: 'message', ref, data: { ...data, message }, extraData },
      ];
    }
  }

  /** Own teams stand before the club's others. */
  private pages(labels: ContactLabel[]): PageRecord[] {
    const own = this.teams.flatMap((entry) => ('contactLabel' in entry ? entry.contactLabel : []));
    const others = labels.filter(({ displayTeam }) => displayTeam);
    const teams = [...labelsById([...own, ...others]).values()];
    const text = (key: string) => this.language.text(key);
    const info = text('search.info');
    const calendar = (name: string) => this.language.text('search.calendar', { name });
    // Administrators are led to where they are switched on.
    const { customise } = this.account.clubService.getCurrentClub().clientSettings ?? {};
    const hasDocuments = !!customise?.clubDocuments || !!this.rights?.clubAdmin;
    const tools = toolPages(!this.resolution.isMobileResolution, (name) => text(`clubTools.about.${name}`));
    return [...appPages, ...tools, ...teams.flatMap((label) => teamPages(label, info, calendar))].filter(
      (page) =>
        (!page.managerOnly || this.isManager) &&
        this.isFor(page) &&
        (page.funcName !== 'clubDocuments' || hasDocuments),
    );
  }

  private helpRecords(help: readonly HelpEntry[]): HelpRecord[] {
    const entries: HelpRecord[] = help.map(({ key, heading, description, icon }) => ({
      id: key,
      heading,
      des: description,
      icon,
      desktopPath: `/app/features/md/${key}`,
      appPath: `/s/features/${key}`,
    }));
    const own: HelpRecord[] = [
      {
        id: help.length,
        heading: this.language.text('adminMenu.helpCenter'),
        des: 'help, features',
        hideDes: true,
        icon: 'help-circle-outline',
        appPath: '/app/features',
        desktopPath: '/app/features',
      },
      {
        id: help.length + 1,
        heading: this.language.text('adminMenu.supportChat'),
        des: 'customer service, support, help',
        hideDes: true,
        icon: 'headset-outline',
        funcName: 'support',
      },
    ];
    return [...entries, ...own];
  }

  /** The names of a chat's other members, as far as the club knows them. */
  private othersIn({ conversationUsers }: Conversation): string[] {
    const { userAccountId: me } = this.account.getCurrentUser();
    return conversationUsers.flatMap(({ userAccountId }) => {
      const contact = userAccountId === me ? undefined : this.addressBook.getContactSync(userAccountId);
      return contact ? fullName(contact) : [];
    });
  }

  officeOf({ voucherAdministrator }: Contact): string {
    return voucherAdministrator ? this.language.text('search.clubAdmin') : '';
  }

  heading({ headingTranslateString, otherHeading = '' }: PageRecord): string {
    return headingTranslateString ? this.language.text(headingTranslateString) : otherHeading;
  }

  private isFor(page: PageRecord): boolean {
    return !page.for || (!!this.rights && page.for(this.rights));
  }

  private setSuggestedRecent(): void {
    const { keys, terms } = this.recentSearches();
    const manager = managerShortcuts.filter(
      (page) => (page.funcName || this.resolution.isMobileResolution) && this.isFor(page),
    );
    this.offered.next({
      recent: {
        keys: keys.flatMap((key) => this.byRef.get(key) ?? []),
        terms: terms.map(({ term }) => term),
      },
      teams: this.teams,
      manager: this.isManager ? manager : [],
    });
  }

  private recentSearches(): RecentSearches {
    const { club } = this.account.clubService.getCurrentClub();
    const saved = this.account.getCurrentUser().brivelSettings?.recentSearches?.[club];
    return { keys: saved?.keys ?? [], terms: withoutOld(saved?.terms ?? []) };
  }

  private updateSavedRecentSearches(recent: RecentSearches): void {
    const user = this.account.getCurrentUser();
    const { club } = this.account.clubService.getCurrentClub();
    if (!user.userAccountId || !club) return;
    const withRecent = (before?: BrivelSettings | null) => ({
      ...before,
      recentSearches: { ...before?.recentSearches, [club]: recent },
    });
    // Who looks at a member's account on their behalf leaves no traces in it.
    if (user.adminQr && club !== Environment.demoClub) {
      this.account.updateContactIsMe({ ...user, brivelSettings: withRecent(user.brivelSettings) });
    } else {
      void this.addressBook.changeSettings(withRecent, { isQuiet: true });
    }
  }

  private clearUpin60(): void {
    clearTimeout(this.unused);
    this.unused = setTimeout(() => this.drop(), UNUSED);
  }

  private drop(): void {
    clearTimeout(this.unused);
    this.following?.unsubscribe();
    this.following = undefined;
    this.building = undefined;
    this.index = undefined;
    this.messages = new SearchIndex();
    this.isWhole = false;
    this.byRef = new Map();
  }
}

/** What people wrote, the newest first. */
function recentMessages(conversations: readonly Conversation[]): [ConversationMessage, Conversation][] {
  return conversations
    .flatMap((conversation) =>
      (conversation.messages ?? [])
        .filter((message) => isSent(message) && !message.statusMessage && !isDeletedMessage(message))
        .filter(({ message }) => message && message !== POLL_TIME_MESSAGE)
        .map((message): [ConversationMessage, Conversation] => [message, conversation]),
    )
    .sort(([one], [other]) => other.sentTimestamp - one.sentTimestamp)
    .slice(0, RECENT);
}

/** What isn't known yet is waited for, but not for ever: the rest can be found without it. */
function soon<T>(source: Observable<T[] | undefined>): Observable<T[]> {
  const known = source.pipe(filter((rows) => rows !== undefined));
  return merge(
    known,
    timer(PATIENCE).pipe(
      map((): T[] => []),
      takeUntil(known),
    ),
  );
}

/** Every word has to be there, the last one as far as it is typed; a single one may lie anywhere in a word. */
function queryOf(text: string): string {
  // The search key asks for the words itself.
  if (text.includes('+')) return `${text}*`;
  const words = text.trim().split(/\s+/);
  return words.length > 1 ? `${words.map((word) => `+${word}`).join(' ')}*` : `*${words[0]}*`;
}
