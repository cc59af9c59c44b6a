import { computed, inject, Injectable, signal } from '@angular/core';
import { toObservable } from '@angular/core/rxjs-interop';
import { NavigationEnd, Router } from '@angular/router';
import type { HelpEntry } from '@app/area-slots';
import { LanguageService } from '@app/platform/data/language.service';
import { ClubService } from '@app/session/data/club.service';
import { SiteFilesReader } from '@app/website/data/site-files';
import { SitesPagesService } from '@app/website/data/sites-pages.service';
import { Environment } from '@common/environment';
import type { PageLayout, SitePage } from '@common/wire/website';
import { BehaviorSubject, filter, map, type Observable, skip, startWith } from 'rxjs';

/** A part of a help page whose texts lie in files of their own. */
export interface FeatureTab {
  key: string;
  heading: string;
  faqUrl?: string;
  contentUrl?: string;
  videos?: { heading: string; description: string; vimeo: number | string }[];
}

/** A feature that is explained: by a page of the product's website, or else by tabs. */
export interface Feature extends HelpEntry {
  tabs?: FeatureTab[];
}

const site = { dravoVoucherId: Environment.brivelDravoVoucherId };

/** What the product's website explains about the app. It answers visitors as well. */
@Injectable({ providedIn: 'root' })
export class FeaturesService {
  private readonly clubs = inject(ClubService);
  private readonly files = inject(SiteFilesReader);
  private readonly language = inject(LanguageService);
  private readonly pages = inject(SitesPagesService);
  private readonly router = inject(Router);

  private readonly features = new BehaviorSubject<Feature[]>([]);
  private readonly infoPages = new BehaviorSubject<SitePage[]>([]);
  private readonly missing = signal<readonly object[]>([]);
  /** Some of the help couldn't be read: what isn't found may be explained all the same. */
  readonly isPartial = computed(() => this.missing().length > 0);
  private readonly loading = new Map<object, Promise<void>>();

  constructor() {
    toObservable(this.language.current)
      .pipe(skip(1))
      .subscribe(() => {
        this.loading.clear();
        this.features.next([]);
        this.infoPages.next([]);
        void this.load();
      });
  }

  /** Empty until it is known. */
  getFeaturesData(): Observable<Feature[]> {
    void this.loadFeatures();
    return this.features;
  }

  /** The pages of the product's website. Empty until they are known. */
  getInfoPages(): Observable<SitePage[]> {
    void this.loadPages();
    return this.infoPages;
  }

  /** Answers when all is there, or can't be had now. Who asks again tries again. */
  async load(): Promise<void> {
    await Promise.all([this.loadFeatures(), this.loadPages()]);
  }

  /** Undefined when nobody has written it. Fails when it can't be read now. */
  getLayout({ data }: SitePage): Promise<PageLayout | undefined> {
    return data.srcUrl
      ? this.files.find<PageLayout>(site, `${data.srcUrl}.json`)
      : Promise.resolve(undefined);
  }

  /** The key of the help page beside the list, or an empty text. */
  getChildOpen(): Observable<string> {
    return this.router.events.pipe(
      filter((event) => event instanceof NavigationEnd),
      startWith(undefined),
      map(() => /\/features\/md\/([^/?#]+)/.exec(this.router.url)?.[1] ?? ''),
    );
  }

  private loadFeatures(): Promise<void> {
    return this.fill(this.features, () => this.files.find(site, 'features.json'));
  }

  private loadPages(): Promise<void> {
    return this.fill(this.infoPages, async () =>
      // Other languages have a file of their own, and who is in no club reads what visitors do.
      this.language.current() === 'en' && this.clubs.getCurrentClub().addressBookId
        ? this.pages.loadPages(undefined, site.dravoVoucherId, true)
        : this.files.find(site, 'pages.json'),
    );
  }

  /** Once, and one request at a time. */
  private fill<T>(held: BehaviorSubject<T[]>, read: () => Promise<T[] | false | undefined>): Promise<void> {
    if (held.value.length) return Promise.resolve();

    const asked = this.loading.get(held);
    if (asked) return asked;

    const running: Promise<void> = read()
      .catch(() => false as const)
      .then(async (found) => {
        // Another language was chosen meanwhile.
        if (this.loading.get(held) !== running) return void (await this.loading.get(held));
        this.loading.delete(held);
        this.missing.update((before) => {
          const others = before.filter((one) => one !== held);
          return found === false ? [...others, held] : others;
        });
        if (found) {
          held.next(found);
        }
      });
    this.loading.set(held, running);
    return running;
  }
}
