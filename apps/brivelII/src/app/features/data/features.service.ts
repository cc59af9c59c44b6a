import { computed, inject, Service, signal } from '@angular/core';
import { toObservable } from '@angular/core/rxjs-interop';
import { NavigationEnd, Router } from '@angular/router';
import type { HelpEntry } from '@app/area-slots';
import { LanguageService } from '@app/platform/data/language.service';
import { ClubService } from '@app/session/data/club.service';
import { SiteFilesReader } from '@app/shared/data/files/site-files';
import { SitesPagesService } from '@app/website/data/sites-pages.service';
import { Environment } from '@common/environment';
import type { PageLayout, SitePage } from '@common/wire/website';
import { BehaviorSubject, filter, map, type Observable, skip, startWith } from 'rxjs';

/** A tab of a help page. The texts of the tab are loaded separately. */
export interface FeatureTab {
  key: string;
  heading: string;
  faqUrl?: string;
  contentUrl?: string;
  videos?: { heading: string; description: string; vimeo: number | string }[];
}

/** The explanation of a feature. It is either a page of Brivel's website or a list of tabs. */
export interface Feature extends HelpEntry {
  tabs?: FeatureTab[];
}

const brivelSite = { dravoVoucherId: Environment.brivelDravoVoucherId };

/** Returns false if the request fails. */
type ListRequest<T> = () => Promise<T[] | false | undefined>;

/** Loads the help pages from Brivel's website, also for people who aren't signed in. */
@Service()
export class FeaturesService {
  private readonly clubs = inject(ClubService);
  private readonly files = inject(SiteFilesReader);
  private readonly language = inject(LanguageService);
  private readonly pages = inject(SitesPagesService);
  private readonly router = inject(Router);

  private readonly features = new BehaviorSubject<Feature[]>([]);
  private readonly infoPages = new BehaviorSubject<SitePage[]>([]);
  private readonly failedLists = signal<readonly object[]>([]);
  /** Whether some help pages couldn't be loaded. A page that isn't in the lists may then exist after all. */
  readonly isPartial = computed(() => this.failedLists().length > 0);
  private readonly pendingRequests = new Map<object, Promise<void>>();
  private languageChanges = 0;

  constructor() {
    toObservable(this.language.current)
      .pipe(skip(1))
      .subscribe(() => {
        this.languageChanges++;
        this.pendingRequests.clear();
        this.features.next([]);
        this.infoPages.next([]);
        void this.load();
      });
  }

  /** Emits the help pages with tabs, or an empty list while they are loading. */
  getFeaturesData(): Observable<Feature[]> {
    void this.loadFeatures();
    return this.features;
  }

  /** Emits the help pages from Brivel's website, or an empty list while they are loading. */
  getInfoPages(): Observable<SitePage[]> {
    void this.loadPages();
    return this.infoPages;
  }

  /**
   * Loads all help pages. It doesn't throw if some can't be loaded. The next call tries to load the missing ones again.
   */
  async load(): Promise<void> {
    await Promise.all([this.loadFeatures(), this.loadPages()]);
  }

  /** Returns the content of a page, or undefined if it has none. Throws an error if it can't be loaded. */
  getLayout({ data }: SitePage): Promise<PageLayout | undefined> {
    return data.srcUrl
      ? this.files.readJson<PageLayout>(brivelSite, `${data.srcUrl}.json`)
      : Promise.resolve(undefined);
  }

  /** Emits the key of the help page that is open beside the list of help pages. Empty if none is open. */
  getChildOpen(): Observable<string> {
    const keyInUrl = () => /\/features\/md\/([^/?#]+)/.exec(this.router.url)?.[1] ?? '';
    return this.router.events.pipe(
      filter((event) => event instanceof NavigationEnd),
      startWith(undefined),
      map(keyInUrl),
    );
  }

  private loadFeatures(): Promise<void> {
    return this.loadList(this.features, () => this.files.readJson(brivelSite, 'features.json'));
  }

  private loadPages(): Promise<void> {
    return this.loadList(this.infoPages, () => this.requestPages());
  }

  /**
   * Requests the list of help pages. The server only has the English list, and only for members of a club. Everybody
   * else gets the list from a file.
   */
  private async requestPages(): Promise<SitePage[] | false | undefined> {
    const isEnglish = this.language.current() === 'en';
    const isClubMember = this.clubs.getCurrentClub().addressBookId > 0;
    if (isEnglish && isClubMember) {
      return this.pages.loadBrivelPages();
    }
    return this.files.readJson(brivelSite, 'pages.json');
  }

  /** Loads a list if it is still empty. If it is already being loaded, no second request is sent. */
  private async loadList<T>(list: BehaviorSubject<T[]>, request: ListRequest<T>): Promise<void> {
    const isLoaded = list.value.length > 0;
    if (isLoaded) return;

    const pendingRequest = this.pendingRequests.get(list) ?? this.requestList(list, request);
    this.pendingRequests.set(list, pendingRequest);
    await pendingRequest;
  }

  private async requestList<T>(list: BehaviorSubject<T[]>, request: ListRequest<T>): Promise<void> {
    const { languageChanges } = this;
    const rows = await request().catch(() => false as const);
    const isOtherLanguage = this.languageChanges !== languageChanges;
    if (isOtherLanguage) {
      // The list was requested again in the new language. Wait for that request.
      await this.pendingRequests.get(list);
      return;
    }

    this.pendingRequests.delete(list);
    const hasFailed = rows === false;
    const otherFailedLists = this.failedLists().filter((failedList) => failedList !== list);
    this.failedLists.set(hasFailed ? [...otherFailedLists, list] : otherFailedLists);
    if (rows) {
      list.next(rows);
    }
  }
}
