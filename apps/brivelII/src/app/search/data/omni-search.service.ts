import { inject, Injector, Service, signal } from '@angular/core';
import { toObservable } from '@angular/core/rxjs-interop';
import { AREA_SLOTS, type HelpEntry } from '@app/area-slots';
import { hasOnlyOwnBroadcasts } from '@app/chats/data/chat-list';
import { ChatService } from '@app/chats/data/chat.service';
import { isSent } from '@app/chats/data/message-merge';
import { plainText } from '@app/chats/data/message-text';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { ContactLabelUtilsService, type TeamListEntry } from '@app/contacts/data/contact-label-utils.service';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { ContactsListService } from '@app/contacts/data/contacts-list.service';
import { AnalyticsService } from '@app/platform/data/analytics.service';
import { type Language, LanguageService } from '@app/platform/data/language.service';
import { ResolutionService } from '@app/platform/data/resolution.service';
import { yieldToBrowser } from '@app/platform/data/yield-to-browser';
import { RightsService } from '@app/session/data/rights.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { lazyStream } from '@app/shared/data/lazy-stream';
import { searchWordsOf } from '@app/shared/data/search-text';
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
  distinctUntilChanged,
  filter,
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
import { findHelpers, type Helper } from './helpers';
import { addRecentKey, addRecentTerm, removeOldTerms } from './recent-searches';
import {
  ANY_LETTERS,
  type Match,
  QueryError,
  REQUIRED_SIGN,
  type SearchDocument,
  SearchIndex,
  TITLE_WORD_START_SCORE,
  WHOLE_TITLE_WORD_SCORE,
} from './search-index';
import { type HelpRecord, managerShortcuts, pageKey, type PageRecord, teamPages } from './search-pages';
import type { TaskDocument, TaskIndex } from './task-index';

/** The index is updated once the data hasn't changed for this time, in milliseconds. */
const UPDATE_DELAY_MS = 2000;
/**
 * How long to wait for each kind of data before the index is created without it, in milliseconds. Data that arrives
 * later is added.
 */
const DATA_TIMEOUT_MS = 300;
/** If a search finds nothing because data is still missing, it waits for at most this time, in milliseconds. */
const ALL_DATA_TIMEOUT_MS = 10_000;
/**
 * The index is deleted if nobody has searched for this time, in milliseconds, because the index of a large club needs a
 * lot of memory.
 */
const UNUSED_INDEX_LIFETIME_MS = 40_000;
/** The index is created in steps of this length, in milliseconds. Between them, the browser can update the page. */
const STEP_MS = 8;
/** If a search has fewer results than this, similar words are accepted, too. */
const ENOUGH_RESULTS = 3;
const MIN_SEARCH_LENGTH = 2;
/** A shorter text, or one with fewer results, isn't added to the recent searches. */
const MIN_RECENT_TERM_LENGTH = 6;
const MIN_RECENT_TERM_RESULTS = 4;
const LARGE_INDEX_SIZE = 2500;
/** The search covers this number of the newest messages. */
const MAX_MESSAGES = 2000;

/** A search result. Its type says what `data` contains. */
export type SearchResult =
  | { type: 'contact'; ref: string; data: Contact }
  | { type: 'page'; ref: string; data: PageRecord }
  | { type: 'helpCenter'; ref: string; data: HelpRecord }
  | { type: 'chat'; ref: string; data: Conversation }
  | { type: 'message'; ref: string; data: ConversationMessage; extraData: Conversation };

export interface SearchResults {
  /** The results with the best ones first. The list is empty if nothing was found or searched. */
  autoComplete: SearchResult[];
  /** The text for which these results were found. Empty if the person has typed fewer than two letters. */
  searchTerm: string;
  isManager: boolean;
  /** Whether the results are only guesses, so that people should first read whom they can ask. */
  isUnsure?: boolean;
  /** True if data is still missing, so that the search will be repeated. */
  notReady?: boolean;
}

/** The suggestions before people type anything. */
export interface Suggestions {
  recent: { keys: SearchResult[]; terms: string[] };
  teams: TeamListEntry[];
  manager: PageRecord[];
  /** Whether the club's data hasn't been loaded yet. */
  notReady?: boolean;
}

type ChatResult = Extract<SearchResult, { type: 'chat' }>;

/** What an index contains for a result, and the result itself. */
interface IndexEntry<Result extends SearchResult = SearchResult> {
  /** Only members, teams, chats and messages have this document. */
  document?: SearchDocument;
  /** Only pages, actions and help texts have this document. */
  task?: TaskDocument;
  result: Result;
}

/** The beginning of each result's `ref`. Those of pages come from `pageKey()`. */
const REF_PREFIXES = { contact: 'vc_', helpCenter: 'hc_', chat: 'con_', message: 'message_' };

interface SearchData {
  contacts: Contact[];
  labels: ContactLabel[];
  conversations: Conversation[];
  help: readonly HelpEntry[];
  rights: Rights;
  language: Language;
  hasAllData: boolean;
}

/** The code and the words for finding pages and help texts. They are only loaded for the search. */
type SearchGuide = typeof import('./search-guide');

const noResults: SearchResults = { autoComplete: [], searchTerm: '', isManager: false };
const notLoadedSuggestions: Suggestions = {
  recent: { keys: [], terms: [] },
  teams: [],
  manager: [],
  notReady: true,
};

/**
 * Searches members, teams, chats, pages and help pages while people type. The search runs on the device, so it needs no
 * connection.
 */
@Service()
export class OmniSearchService {
  private readonly account = inject(UserAccountService);
  private readonly analytics = inject(AnalyticsService);
  private readonly addressBook = inject(AddressBookService);
  private readonly chats = inject(ChatService);
  private readonly injector = inject(Injector);
  private readonly labels = inject(ContactLabelService);
  private readonly language = inject(LanguageService);
  private readonly resolution = inject(ResolutionService);
  private readonly rightsService = inject(RightsService);
  private readonly labelUtils = inject(ContactLabelUtilsService);

  private readonly currentResults = new BehaviorSubject<SearchResults>(noResults);
  private readonly currentSuggestions = new BehaviorSubject(notLoadedSuggestions);
  readonly results: Observable<SearchResults> = this.currentResults;
  readonly suggestions: Observable<Suggestions> = this.currentSuggestions;
  /** Whom the person can ask if they don't find what they are looking for. */
  readonly helpers = signal<readonly Helper[]>(['support']);

  private readonly searchData: Observable<SearchData>;
  private dataSubscription?: Subscription;
  /** The data from which a new index is being created. */
  private dataToIndex?: SearchData;
  private index?: SearchIndex;
  /**
   * Messages have their own index, because nearly every word appears in some message. In a common index, the search would
   * always find something, and never try similar words.
   */
  private messageIndex = new SearchIndex();
  /** Pages, actions and help texts. People describe these in their own words. */
  private taskIndex?: TaskIndex;
  private resultsByRef = new Map<string, SearchResult>();
  /**
   * Whether the index already contains the members and chats. They are loaded last after the first sign-in on a device.
   */
  private hasAllData = false;
  private isManager = false;
  private rights?: Rights;
  private teams: TeamListEntry[] = [];
  private currentSearchTerm = '';
  private deletionTimer?: ReturnType<typeof setTimeout>;

  constructor() {
    const help = inject(AREA_SLOTS).find((slot) => slot.help)?.help;
    this.searchData = combineLatest({
      contacts: withEmptyListAfterTimeout(
        combineLatest([
          inject(ContactsListService).viewContacts,
          this.addressBook.full2022AddressBookReady,
        ]).pipe(map(([contacts, complete]) => (complete ? contacts : undefined))),
      ),
      labels: withEmptyListAfterTimeout(this.labels.currentContactLabels).pipe(
        map((labels) => labels.filter(isLive)),
      ),
      conversations: this.chats
        .getViewConversations()
        .pipe(map((chats) => chats?.filter((chat) => !hasOnlyOwnBroadcasts(chat)) ?? [])),
      help: (help ? lazyStream(help, this.injector) : of([])).pipe(startWith([])),
      rights: this.rightsService.rightsChanges,
      language: toObservable(this.language.current).pipe(
        startWith(this.language.current()),
        distinctUntilChanged(),
      ),
      hasAllData: merge(
        combineLatest([this.addressBook.full2022AddressBookReady, this.chats.chatsReady2022]).pipe(
          filter((ready) => ready.every(Boolean)),
        ),
        timer(ALL_DATA_TIMEOUT_MS),
      ).pipe(
        take(1),
        map(() => true),
        startWith(false),
      ),
    });
    // Delete the index and the results after a switch to another club, because they belong to the previous one.
    this.account.clubService.currentClubChanges.subscribe(() => {
      this.deleteIndex();
      this.currentSuggestions.next(notLoadedSuggestions);
    });
  }

  /** Creates the index when somebody opens the search. An empty text also removes the results of the last search. */
  buildIndex(searchTerm?: string): void {
    const isNewSearch = searchTerm === '';
    if (isNewSearch) {
      this.currentResults.next(noResults);
    }
    this.clearUpin60();
    const isWatchingData = !!this.dataSubscription;
    if (isWatchingData) return;

    this.dataSubscription = this.searchData
      .pipe(
        // While the data is changing, wait before updating the index. If members or chats are still missing, update it
        // immediately.
        debounce(() => timer(this.hasAllData ? UPDATE_DELAY_MS : 0)),
        switchMap((data) => this.createIndex(data)),
      )
      .subscribe();
  }

  /** Searches for the text that people have typed so far. */
  autoComplete(text: string): void {
    const { isManager } = this;
    this.clearUpin60();
    if (text.trim().length < MIN_SEARCH_LENGTH) {
      this.currentSearchTerm = '';
      this.currentResults.next({ ...noResults, isManager });
      return;
    }

    this.currentSearchTerm = text;
    if (!this.index) {
      this.buildIndex();
      this.currentResults.next({ ...noResults, isManager, notReady: true });
      return;
    }

    const { refs, isUnsure } = this.findMatchingRefs(this.index, text);
    const results = refs.flatMap((ref) => this.resultsByRef.get(ref) ?? []);
    this.currentResults.next({
      autoComplete: results,
      isManager,
      isUnsure,
      searchTerm: text.replace(/\s+/g, ' '),
      notReady: !results.length && !this.hasAllData,
    });
  }

  /** Adds a result that was opened to the recent searches. Chats aren't added. */
  insertToRecentSearches(openedRef: string): void {
    const recent = this.recentSearches();
    const isChat = openedRef.startsWith(REF_PREFIXES.chat) || openedRef.startsWith(REF_PREFIXES.message);
    if (!isChat) {
      recent.keys = addRecentKey(recent.keys, openedRef);
    }
    const resultCount = this.currentResults.value.autoComplete.length;
    const isWorthRepeating =
      this.currentSearchTerm.length >= MIN_RECENT_TERM_LENGTH && resultCount >= MIN_RECENT_TERM_RESULTS;
    if (isWorthRepeating) {
      recent.terms = addRecentTerm(recent.terms, this.currentSearchTerm);
    }
    this.updateSavedRecentSearches(recent);
    this.setSuggestedRecent();
  }

  private updateSavedRecentSearches(recent: RecentSearches): void {
    const user = this.account.getCurrentUser();
    const { club } = this.account.clubService.getCurrentClub();
    if (!user.userAccountId || !club) return;

    const addRecentSearches = (settings?: BrivelSettings | null) => ({
      ...settings,
      recentSearches: { ...settings?.recentSearches, [club]: recent },
    });
    // Somebody from the support team may be signed in as a member. Don't save their searches on the server.
    const isSupportTeam = !!user.adminQr && club !== Environment.demoClub;
    if (isSupportTeam) {
      this.account.updateContactIsMe({ ...user, brivelSettings: addRecentSearches(user.brivelSettings) });
    } else {
      void this.addressBook.changeSettings(addRecentSearches, { isQuiet: true });
    }
  }

  /** Returns the keys of all results, with the best ones first. If there are few, it also accepts less exact matches. */
  private findMatchingRefs(index: SearchIndex, text: string): { refs: string[]; isUnsure: boolean } {
    const refs = new Set<string>();
    const addMatches = (matches: readonly { ref: string }[]) => matches.forEach(({ ref }) => refs.add(ref));
    let isUnsure = false;
    const tasks = this.taskIndex?.search(text) ?? [];
    const exactTasks = tasks.filter(({ isExact }) => isExact);
    try {
      const query = toQuery(text);
      const matches = index.search(query);
      if (isNameOfMember(matches, text)) {
        // Somebody searches for this member. Without this rule, "Ana" would also find "analysis".
        addMatches(matches);
        addMatches(exactTasks);
      } else {
        addMatches(tasks);
        addMatches(matches);
      }
      const isUnderstood = exactTasks.length > 0;
      if (refs.size < ENOUGH_RESULTS && !isUnderstood) {
        addMatches(index.search(text));
      }
      const similarMatches =
        matches.length < ENOUGH_RESULTS && !isUnderstood ? index.searchSimilarWords(text) : [];
      const messages = this.messageIndex.search(query);
      addMatches(similarMatches);
      addMatches(messages);
      const hasEveryWord = matches.length + similarMatches.length + messages.length > 0;
      isUnsure = !hasEveryWord && !tasks.some(({ fitsWell }) => fitsWell);
    } catch (error) {
      // The query is invalid. Return the results that were found so far.
      if (!(error instanceof QueryError)) throw error;
    }
    return { refs: [...refs], isUnsure };
  }

  private async createIndex(data: SearchData): Promise<void> {
    this.dataToIndex = data;
    // True if the index was deleted in the meantime, or if a newer one is being created.
    const isOutdated = () => this.dataToIndex !== data;

    // People can also search for the titles of pages that they haven't opened yet, so load the texts of all areas.
    // Without a connection, there is no guide. People can then only search for members, teams and messages.
    const loadingGuide: Promise<SearchGuide | undefined> = import('./search-guide').catch(() => undefined);
    const [guide] = await Promise.all([loadingGuide, this.language.loadAllTexts()]);
    const conversations = await this.chats.withNewestMessages(data.conversations, MAX_MESSAGES);
    if (isOutdated()) return;

    const user = this.account.getCurrentUser();
    this.rights = data.rights;
    this.isManager = data.rights.isManager;
    this.teams = data.labels.length ? this.labelUtils.buildUserTeamList(this.labels, data.labels, user) : [];
    this.helpers.set(findHelpers(user, this.familyTeamIds(), data.contacts));
    await this.indexInSteps({ ...data, conversations }, guide, isOutdated);
  }

  /**
   * Fills a new index in short steps, so that people can still type. Until the new index is complete, searches use the
   * previous one. Stops if the new one is no longer needed.
   */
  private async indexInSteps(
    data: SearchData,
    guide: SearchGuide | undefined,
    isOutdated: () => boolean,
  ): Promise<void> {
    const index = new SearchIndex();
    const messageIndex = new SearchIndex();
    const names = new Set(data.contacts.flatMap((member) => searchWordsOf(fullName(member))));
    const taskIndex = guide && new guide.TaskIndex(names);
    const resultsByRef = new Map<string, SearchResult>();

    let stepStart = performance.now();
    for (const { document, task, result } of this.createEntries(data, guide)) {
      if (task) {
        taskIndex?.add(task);
      }
      if (document) {
        const indexOfResult = result.type === 'message' ? messageIndex : index;
        indexOfResult.add(document);
      }
      resultsByRef.set(result.ref, result);
      if (performance.now() - stepStart < STEP_MS) continue;

      await yieldToBrowser();
      if (isOutdated()) return;
      stepStart = performance.now();
    }

    this.index = index;
    this.messageIndex = messageIndex;
    this.taskIndex = taskIndex;
    this.resultsByRef = resultsByRef;
    this.hasAllData = data.hasAllData;
    this.reportLargeIndex(index.size - data.conversations.length);
    this.setSuggestedRecent();
    if (this.currentSearchTerm) {
      this.autoComplete(this.currentSearchTerm);
    }
  }

  private reportLargeIndex(entryCount: number): void {
    if (entryCount > LARGE_INDEX_SIZE) {
      const { userAccountId } = this.account.getCurrentUser();
      this.analytics.emitEvent('largeSearchFrame', `userId${userAccountId}`, `indexCount_${entryCount}`);
    }
  }

  /** Creates the entries of the index one by one, so that the caller can pause between them. */
  private *createEntries(data: SearchData, guide?: SearchGuide): Generator<IndexEntry> {
    const teamsById = labelsById(data.labels);
    for (const contact of data.contacts) {
      yield this.memberEntry(contact, teamsById);
    }
    for (const { page, weight } of this.searchablePages(data, guide)) {
      yield this.pageEntry(page, weight);
    }
    for (const helpRecord of this.helpRecords(data.help)) {
      yield helpEntry(helpRecord);
    }
    const chats: Conversation[] = [];
    for (const conversation of data.conversations) {
      const entry = this.chatEntry(conversation);
      chats.push(entry.result.data);
      yield entry;
    }
    for (const { message, chat } of newestMessages(chats)) {
      yield messageEntry(message, chat);
    }
  }

  private memberEntry(member: Contact, teamsById: ReadonlyMap<number, ContactLabel>): IndexEntry {
    const teamNames = member.addressLabels
      .filter(isLive)
      .flatMap(({ contactLabelId }) => teamsById.get(contactLabelId)?.name ?? []);
    const ref = `${REF_PREFIXES.contact}${member.userAccountId}`;
    const document = {
      repoId: ref,
      title: fullName(member),
      body: teamNames.join(', '),
      body2: this.administratorLabel(member),
    };
    return { document, result: { type: 'contact', ref, data: member } };
  }

  private pageEntry(page: PageRecord, weight?: number): IndexEntry {
    const ref = pageKey(page);
    const task = {
      ref,
      title: this.pageTitle(page),
      words: page.altNames,
      text: page.description ?? '',
      weight,
    };
    return { task, result: { type: 'page', ref, data: page } };
  }

  private chatEntry(conversation: Conversation): IndexEntry<ChatResult> {
    const ref = `${REF_PREFIXES.chat}${conversation.conversationId}`;
    const otherNames = this.otherMemberNames(conversation);
    const namesText = otherNames.join(', ');
    const isGroup = otherNames.length > 1;
    const title = conversation.title || namesText;
    const document = {
      repoId: ref,
      title,
      body: isGroup ? namesText : title,
      body2: conversation.chatType ?? '',
    };
    const latestMessage = conversation.latestMessage?.message ?? '';
    const chat = { ...conversation, title, conUsers: isGroup ? namesText : latestMessage };
    return { document, result: { type: 'chat', ref, data: chat } };
  }

  /** Returns all pages that the person can search for: those of the app, and those of teams. */
  private searchablePages(
    { labels, rights, language }: SearchData,
    guide?: SearchGuide,
  ): { page: PageRecord; weight?: number }[] {
    const pages = guide?.findablePages({
      user: this.account.getCurrentUser(),
      club: this.account.clubService.getCurrentClub(),
      rights,
      areRightsKnown: this.rightsService.areRightsLoaded(),
      labels,
      language,
      isWideScreen: !this.resolution.isMobileResolution,
      translate: (key) => this.language.text(key),
    });
    return [...(pages ?? []), ...this.pagesOfTeams(labels).map((page) => ({ page }))];
  }

  /** Returns the teams and groups of the person and their children. */
  private familyTeamIds(): number[] {
    const allTeamsIndex = this.teams.findIndex(
      (entry) => 'label' in entry && entry.label === 'teamsPage.allTeams',
    );
    const familyEntries = allTeamsIndex < 0 ? this.teams : this.teams.slice(0, allTeamsIndex);
    return familyEntries.flatMap((entry) =>
      'contactLabel' in entry ? entry.contactLabel.contactLabelId : [],
    );
  }

  private pagesOfTeams(clubTeams: readonly ContactLabel[]): PageRecord[] {
    const ownTeams = this.teams.flatMap((entry) => ('contactLabel' in entry ? entry.contactLabel : []));
    const otherTeams = clubTeams.filter(({ displayTeam }) => displayTeam);
    const teamsWithoutRepeats = labelsById([...ownTeams, ...otherTeams]).values();
    const infoText = this.language.text('search.info');
    const calendarTitle = (name: string) => this.language.text('search.calendar', { name });
    return [...teamsWithoutRepeats].flatMap((team) => teamPages(team, infoText, calendarTitle));
  }

  private helpRecords(helpPages: readonly HelpEntry[]): HelpRecord[] {
    const records: HelpRecord[] = helpPages.map(({ key, heading, description, icon }) => ({
      id: key,
      heading,
      des: description,
      icon,
      desktopPath: `/app/features/md/${key}`,
      appPath: `/s/features/${key}`,
    }));
    const helpCentre: HelpRecord = {
      id: helpPages.length,
      heading: this.language.text('adminMenu.helpCenter'),
      des: 'help, features, tutorial, manual, instructions, ayuda, funciones, manual, instrucciones',
      hideDes: true,
      icon: 'help-circle-outline',
      appPath: '/app/features',
      desktopPath: '/app/features',
    };
    const supportChat: HelpRecord = {
      id: helpPages.length + 1,
      heading: this.language.text('adminMenu.supportChat'),
      des: 'customer service, support, help, problem, bug, ayuda, soporte, problema, error',
      hideDes: true,
      icon: 'headset-outline',
      funcName: 'support',
    };
    return [...records, helpCentre, supportChat];
  }

  /** Returns the names of the other members in a chat. People who aren't in the club's list of members are left out. */
  private otherMemberNames({ conversationUsers }: Conversation): string[] {
    const currentUserId = this.account.getCurrentUser().userAccountId;
    return conversationUsers
      .filter(({ userAccountId }) => userAccountId !== currentUserId)
      .flatMap(({ userAccountId }) => {
        const member = this.addressBook.getContactSync(userAccountId);
        return member ? fullName(member) : [];
      });
  }

  administratorLabel({ voucherAdministrator }: Contact): string {
    return voucherAdministrator ? this.language.text('search.clubAdmin') : '';
  }

  pageTitle({ headingTranslateString, otherHeading = '' }: PageRecord): string {
    return headingTranslateString ? this.language.text(headingTranslateString) : otherHeading;
  }

  private canOpen(page: PageRecord): boolean {
    if (!page.isAllowed) return true;
    return !!this.rights && page.isAllowed(this.rights);
  }

  private setSuggestedRecent(): void {
    const { keys, terms } = this.recentSearches();
    this.currentSuggestions.next({
      recent: {
        keys: keys.flatMap((key) => this.resultsByRef.get(key) ?? []),
        terms: terms.map(({ term }) => term),
      },
      teams: this.teams,
      manager: this.isManager ? this.usableShortcuts() : [],
    });
  }

  private usableShortcuts(): PageRecord[] {
    return managerShortcuts.filter((shortcut) => {
      // On a wide screen, each page among the shortcuts has a tab, so it needs no shortcut.
      const isPage = !shortcut.funcName;
      const hasTab = isPage && !this.resolution.isMobileResolution;
      return !hasTab && this.canOpen(shortcut);
    });
  }

  private recentSearches(): RecentSearches {
    const { club } = this.account.clubService.getCurrentClub();
    const savedSearches = this.account.getCurrentUser().brivelSettings?.recentSearches?.[club];
    return { keys: savedSearches?.keys ?? [], terms: removeOldTerms(savedSearches?.terms ?? []) };
  }

  /** Makes sure that the index stays for another 40 seconds. */
  private clearUpin60(): void {
    clearTimeout(this.deletionTimer);
    this.deletionTimer = setTimeout(() => this.deleteIndex(), UNUSED_INDEX_LIFETIME_MS);
  }

  private deleteIndex(): void {
    clearTimeout(this.deletionTimer);
    this.dataSubscription?.unsubscribe();
    this.dataSubscription = undefined;
    this.dataToIndex = undefined;
    this.index = undefined;
    this.messageIndex = new SearchIndex();
    this.taskIndex = undefined;
    this.hasAllData = false;
    this.resultsByRef = new Map();
  }
}

function helpEntry(helpRecord: HelpRecord): IndexEntry {
  const ref = `${REF_PREFIXES.helpCenter}${helpRecord.id}`;
  const { heading, des, hideDes } = helpRecord;
  const task = { ref, title: heading, words: hideDes ? des : '', text: hideDes ? '' : des };
  return { task, result: { type: 'helpCenter', ref, data: helpRecord } };
}

function messageEntry(message: ConversationMessage, chat: Conversation): IndexEntry {
  const ref = `${REF_PREFIXES.message}${message.conversationMessageId}`;
  const text = plainText(message.message);
  const document = { repoId: ref, title: text, body: '', body2: '' };
  return { document, result: { type: 'message', ref, data: { ...message, message: text }, extraData: chat } };
}

/** Returns the newest messages that people have written, without those that the app has created. */
function newestMessages(
  chats: readonly Conversation[],
): { message: ConversationMessage; chat: Conversation }[] {
  return chats
    .flatMap((chat) => {
      const writtenMessages = (chat.messages ?? []).filter(isWrittenByMember);
      return writtenMessages.map((message) => ({ message, chat }));
    })
    .sort((one, other) => other.message.sentTimestamp - one.message.sentTimestamp)
    .slice(0, MAX_MESSAGES);
}

function isWrittenByMember(message: ConversationMessage): boolean {
  const isFromApp = !!message.statusMessage || message.message === POLL_TIME_MESSAGE;
  return isSent(message) && !isFromApp && !isDeletedMessage(message) && !!message.message;
}

/** If the data doesn't arrive soon, emits an empty list first, so that people can already search the other data. */
function withEmptyListAfterTimeout<T>(source: Observable<T[] | undefined>): Observable<T[]> {
  const loadedRows = source.pipe(filter((rows) => rows !== undefined));
  const emptyListAfterTimeout = timer(DATA_TIMEOUT_MS).pipe(
    map((): T[] => []),
    takeUntil(loadedRows),
  );
  return merge(loadedRows, emptyListAfterTimeout);
}

/** Whether the text is the name of a member. If it has several words, they may still be incomplete. */
function isNameOfMember(matches: readonly Match[], text: string): boolean {
  const words = searchWordsOf(text);
  const minScore = words.length > 1 ? words.length * TITLE_WORD_START_SCORE : WHOLE_TITLE_WORD_SCORE;
  return matches.some(({ ref, score }) => ref.startsWith(REF_PREFIXES.contact) && score >= minScore);
}

/**
 * Creates the query for the index. With several words, a result must contain all of them, and the last word may be
 * incomplete. A single word can also be part of another word.
 */
function toQuery(text: string): string {
  // When people press the Enter key, the app adds a "+" before each word. Don't add further signs before the words.
  if (text.includes(REQUIRED_SIGN)) return `${text}${ANY_LETTERS}`;

  const words = text.trim().split(/\s+/);
  const isSingleWord = words.length === 1;
  if (isSingleWord) return `${ANY_LETTERS}${words[0]}${ANY_LETTERS}`;

  const requiredWords = words.map((word) => `${REQUIRED_SIGN}${word}`);
  return `${requiredWords.join(' ')}${ANY_LETTERS}`;
}
