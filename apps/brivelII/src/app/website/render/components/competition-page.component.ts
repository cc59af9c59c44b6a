/*
 * Serves three addresses of a competition with one component. The end of the address selects the
 * subpage, and the rest leads to the main page, which supplies the title, the colours and the
 * identifier of the competition. `loadData` has to find that main page first, because most of the
 * computed signals read its data. The title, scripts and extra file depend on what was loaded, so
 * they are only complete after `loadData`.
 */
import { Component, computed, inject, signal } from '@angular/core';
import { safeColour } from '@common/colours';
import type { SitePage } from '@common/wire/website';
import { withoutLeadingSlash } from '../../data/site-links';
import { createNewsFile, type NewsListItem, WebDataService } from '../../data/web-data.service';
import { WebPagesService } from '../../data/web-pages.service';
import { waitForData } from '../loaded';
import { NewsCardComponent } from '../news-card.component';
import { cssPictureUrl, pageAddress } from '../site-address';
import { headerPictureUrl, titleStyle } from '../site-banner.component';
import { SiteCompMatchComponent } from '../site-comp-match.component';
import { type CompMatch, encodePartName, SiteCompetitionsService } from '../site-competitions.service';
import { SitePageComponent } from '../site-component';
import { SiteFrameComponent } from '../site-frame.component';
import { SiteHtmlPipe } from '../site-html.pipe';
import { SiteLanguageService } from '../site-language.service';
import { SiteNewsListComponent } from '../site-news-list.component';
import { siteScriptTag } from '../site-shell';
import { SiteWordPipe } from '../site-word.pipe';
import type { SiteWord } from '../site-words';
import { include } from '../template-tags';

/**
 * The page's data is cast to this type without a check, so all fields are optional and the code
 * that reads them has to cope with missing ones.
 */
interface CompetitionData {
  introText?: string;
  tabColour?: string;
  tabSelectedColour?: string;
  competitionIdentifier?: string;
  county?: string;
  nvPlayCustomerId?: string;
  widget?: string;
  matchIds?: string;
}

/**
 * One entry of the navigation between the three addresses. `text` is a `SiteWord`, so only known
 * words are accepted.
 */
interface SubPageLink {
  text: SiteWord;
  href: string;
  isCurrent: boolean;
}

const MAX_RECENT_ARTICLES = 3;

/**
 * Shows a competition between several clubs: its main page, its matches ("/compCalendar") and its news ("/compNews").
 * Only the main page is in the list of pages.
 */
@Component({
  selector: 'app-competition-page',
  imports: [
    NewsCardComponent,
    SiteCompMatchComponent,
    SiteFrameComponent,
    SiteHtmlPipe,
    SiteNewsListComponent,
    SiteWordPipe,
  ],
  templateUrl: './competition-page.component.html',
})
export class CompetitionPageComponent extends SitePageComponent {
  private readonly competitions = inject(SiteCompetitionsService);
  private readonly siteLanguage = inject(SiteLanguageService);
  private readonly webPages = inject(WebPagesService);
  private readonly webDataService = inject(WebDataService);

  readonly bodyClass = 'team-page competition-page';
  protected readonly mainPage = signal<SitePage | undefined>(undefined);
  /** Two lists: the upcoming matches and the past ones. */
  protected readonly matches = signal<CompMatch[][]>([]);
  protected readonly newsPages = signal<NewsListItem[]>([]);

  /**
   * Undefined stands for the main page.
   */
  protected readonly subPage = computed(() => {
    const { url } = this.page();
    if (url.endsWith('/compCalendar')) return 'calendar';
    return url.endsWith('/compNews') ? 'news' : undefined;
  });
  /**
   * Both "/t20/compNews" and "/t20" become "t20". Only an ending at the very end of the address is
   * removed.
   */
  private readonly mainPagePath = computed(() =>
    withoutLeadingSlash(this.page().url).replace(/\/comp(Calendar|News)$/, ''),
  );
  protected readonly data = computed(() => (this.mainPage()?.data ?? {}) as CompetitionData);
  /**
   * The subpages use the picture of the main page. Until that is loaded, the current page takes
   * its place.
   */
  private readonly pictureUrl = computed(() =>
    headerPictureUrl(this.mainPage() ?? this.page(), this.siteSettings(), this.club()),
  );
  protected readonly picture = computed(() => cssPictureUrl(this.pictureUrl()));
  protected readonly widePicture = computed(() => cssPictureUrl(this.pictureUrl(), 1440));
  protected readonly titleStyle = computed(() => titleStyle(this.data().tabColour));
  /**
   * The colour goes into a style, so it passes through `safeColour` first. Without a usable colour
   * the result is null.
   */
  protected readonly tabsStyle = computed(() => {
    const colour = safeColour(this.data().tabSelectedColour);
    return colour ? `--highlightColor: ${colour}` : null;
  });
  /**
   * All addresses are built from the main page's path, so the links are the same on each of the
   * three pages and only `isCurrent` differs.
   */
  protected readonly subPageLinks = computed((): SubPageLink[] => {
    const subPage = this.subPage();
    const mainPath = this.mainPagePath();
    return [
      { text: 'Home', href: pageAddress(mainPath), isCurrent: !subPage },
      {
        text: 'fixtures & results',
        href: pageAddress(`${mainPath}/compCalendar`),
        isCurrent: subPage === 'calendar',
      },
      { text: 'NEWS', href: pageAddress(`${mainPath}/compNews`), isCurrent: subPage === 'news' },
    ];
  });
  /**
   * Includes the part that `CompFixturesComponent` renders. The identifier travels in the part's
   * name, so it is encoded here and decoded there.
   */
  protected readonly fixtures = computed(() => {
    const { competitionIdentifier = '' } = this.data();
    return competitionIdentifier ? include(`comp/fixtures/${encodePartName(competitionIdentifier)}`) : '';
  });
  protected readonly divisions = computed(() => {
    const divisionsByCompetition = this.club().sitesData?.setup?.divisions ?? {};
    const { competitionIdentifier = '' } = this.data();
    // Checks for an own property, because an identifier such as "constructor" would otherwise find
    // something that every object inherits.
    const hasDivisions = Object.hasOwn(divisionsByCompetition, competitionIdentifier);
    return hasDivisions ? (divisionsByCompetition[competitionIdentifier] ?? []) : [];
  });
  protected readonly recentNews = computed(() => this.newsPages().slice(0, MAX_RECENT_ARTICLES));

  override async loadData(): Promise<void> {
    const pages = await waitForData(this.webPages.getViewAllPages(), 'The list of pages');
    // A subpage isn't in the list itself, so the search uses the path of its main page.
    const mainPage = pages.find(({ url }) => withoutLeadingSlash(url) === this.mainPagePath());
    const isCompetition = !!mainPage && ['Competition', 'NVPlay'].includes(mainPage.template);
    // Stops before any signal is set if the main page is missing or has another template.
    if (!isCompetition) throw new Error('website.reason.noPage');

    // This must come before `data()` is read below. That signal is computed from `mainPage` and
    // would otherwise give an empty object, so no matches would be loaded.
    this.mainPage.set(mainPage);
    this.newsPages.set(await this.webDataService.renderNews(mainPage));
    const { competitionIdentifier } = this.data();
    // The matches are only loaded for the calendar subpage. On the other two, `matches` stays
    // empty.
    if (this.subPage() === 'calendar' && competitionIdentifier) {
      const { fixtures, results } = await this.competitions.loadMatches(competitionIdentifier);
      // The template relies on this order: upcoming matches first, then past ones.
      this.matches.set([fixtures, results]);
    }
  }

  /**
   * For a main page called "T20 Cup", the news subpage gets "T20 Cup: " followed by the translated
   * word for news.
   */
  override title(): string {
    const competitionName = this.mainPage()?.title ?? '';
    const subPage = this.subPage();
    if (!subPage) return competitionName;

    const subPageName = subPage === 'news' ? 'News' : 'fixtures & results';
    return `${competitionName}: ${this.siteLanguage.translate(subPageName)}`;
  }
  override description(): string {
    return this.mainPage()?.description ?? '';
  }
  /**
   * The script for the tabs is only added if there are divisions.
   */
  override scripts(): string {
    return this.divisions().length ? siteScriptTag('tabs') : '';
  }
  /**
   * Only the news subpage creates a file besides the page, made from the same articles that
   * `loadData` fetched.
   */
  override extraFile() {
    return this.subPage() === 'news' ? createNewsFile(this.page().url, this.newsPages()) : undefined;
  }
}
