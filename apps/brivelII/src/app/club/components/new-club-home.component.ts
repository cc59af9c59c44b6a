import { Component, computed, ElementRef, inject, input, output, signal } from '@angular/core';
import { takeUntilDestroyed, toSignal } from '@angular/core/rxjs-interop';
import { isElementVisible } from '@app/platform/data/is-element-visible';
import { toSafeImageUrl } from '@app/platform/data/urls';
import { DateTimePipe } from '@app/platform/pipes/date-time.pipe';
import { ClubBasicsService } from '@app/session/data/club-basics.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { NotLoadedComponent } from '@app/shared/components/not-loaded.component';
import { ShirtComponent } from '@app/shared/components/shirt.component';
import { ionic } from '@app/shared/ionic';
import { ContentReaderService } from '@app/website/data/content-reader.service';
import { SiteNewsService } from '@app/website/data/site-news.service';
import { SitesPagesService } from '@app/website/data/sites-pages.service';
import { isWaiting } from '@common/members';
import type { ClubRecord } from '@common/wire/session';
import type { SitePage, SiteSettings } from '@common/wire/website';
import { TranslatePipe } from '@ngx-translate/core';
import { map } from 'rxjs';
import type { ClubOption } from '../club.screens';
import { ClubFixturesService } from '../data/club-fixtures.service';
import { publishedNews } from '../data/news';
import { RewardsPromptService } from '../data/rewards-prompt.service';
import { ResultsFixturesComponent } from './results-fixtures.component';

/**
 * The club's news, recent results and next matches. To load everything again, the page replaces this component with a
 * new one.
 */
@Component({
  selector: 'app-new-club-home',
  imports: [ionic, DateTimePipe, NotLoadedComponent, ResultsFixturesComponent, ShirtComponent, TranslatePipe],
  templateUrl: './new-club-home.component.html',
  styleUrl: './new-club-home.component.css',
})
export class NewClubHomeComponent {
  private readonly account = inject(UserAccountService);
  protected readonly basics = inject(ClubBasicsService);
  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  private readonly pages = inject(SitesPagesService);
  private readonly reader = inject(ContentReaderService);
  private readonly rewards = inject(RewardsPromptService);

  readonly currentClub = input.required<ClubRecord>();
  /** What an administrator can do in a club that has no news yet, such as writing the first article. */
  readonly firstSteps = input<ClubOption[]>([]);
  readonly chosen = output<ClubOption>();
  /** Emits when the news is loaded, or when loading has failed. */
  readonly ready = output<'GO'>();
  /** Emits when the person wants to see the calendar of the whole club. */
  readonly calendar = output();

  protected readonly reports = signal<SitePage[] | undefined>(undefined);
  protected readonly siteSettings = signal<SiteSettings | undefined>(undefined);
  protected readonly fixtures = inject(ClubFixturesService);
  protected readonly fixSections = toSignal(this.fixtures.sections);
  protected readonly matchesFailed = toSignal(this.fixtures.hasFailed, { requireSync: true });
  protected readonly isAwaitingApproval = toSignal(this.account.currentUser.pipe(map(isWaiting)), {
    initialValue: false,
  });
  /** Whether loading the club's teams has failed. Without them, the app doesn't know which matches to show. */
  protected readonly teamsFailed = toSignal(this.basics.labelsLoaded.pipe(map((known) => known === false)));
  /**
   * The position of the results in the list of news. They come after the first article, or at the top if there are no
   * articles.
   */
  protected readonly fixsPos = computed(() => Math.min(1, this.reports()?.length ?? 0));
  /**
   * The articles and, between them, the results. They are in one list, so that the selected team stays selected when the
   * articles appear.
   */
  protected readonly cards = computed(() => {
    const articles = (this.reports() ?? []).map((report, index) => ({ id: report.uuid, index, report }));
    const results = { id: 'results', index: -1, report: undefined };
    return [...articles.slice(0, this.fixsPos()), results, ...articles.slice(this.fixsPos())];
  });
  /** Whether the news couldn't be loaded. */
  protected readonly newsFailed = signal(false);
  readonly isEmpty = computed(() => {
    const sections = this.fixSections();
    return !this.newsFailed() && this.reports()?.length === 0 && !!sections && !sections.length;
  });

  constructor() {
    void this.loadContent();
    inject(SiteNewsService)
      .articleChanges.pipe(takeUntilDestroyed())
      .subscribe(() => void this.refreshReports());
  }

  protected imageUrl({ bannerImageUrl }: SitePage): string {
    const imageUrl = bannerImageUrl || this.siteSettings()?.defaultHeaderImage;
    return imageUrl ? toSafeImageUrl(imageUrl) : '';
  }

  /** Opens an article in the reader, in which the person can swipe to the other articles. */
  protected async readReport(index: number): Promise<void> {
    const articles = (this.reports() ?? []).map((content) => ({
      content,
      contentType: 'News article' as const,
    }));
    await this.reader.openReader(articles, index, this.currentClub());
  }

  protected goToCalendar(): void {
    this.calendar.emit();
  }

  protected async retryReports(): Promise<void> {
    this.reports.set(undefined);
    await this.loadContent();
  }

  private async loadContent(): Promise<void> {
    const club = this.account.clubService.getCurrentClub();
    await this.loadReports();
    await this.rewards.checkRewards(club, () => isElementVisible(this.element));
  }

  private async loadReports(): Promise<void> {
    this.newsFailed.set(false);
    const isLoaded = await this.refreshReports();
    this.newsFailed.set(!isLoaded);
    if (!isLoaded) {
      this.reports.set([]);
    }
    this.ready.emit('GO');
  }

  /** Loads the articles. Returns false if this fails. The previous articles then stay visible. */
  private async refreshReports(): Promise<boolean> {
    const club = this.account.clubService.getCurrentClub();
    const pages = await this.pages.findSitesPages({ template: 'News article' });
    if (!pages) return false;

    const reports = publishedNews(pages);
    const needsDefaultImage = reports.some(({ bannerImageUrl }) => !bannerImageUrl);
    if (needsDefaultImage) {
      const siteSettings = await this.reader.getSettings(club);
      this.siteSettings.set(siteSettings);
    }
    this.reports.set(reports);
    return true;
  }
}
