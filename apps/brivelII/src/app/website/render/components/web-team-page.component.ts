/*
 * Builds the main page of a team: its picture, contacts, news, competitions, social media feeds
 * and a link to the next season. Loading starts with the team, since the page settings are
 * computed from it and decide whether contacts and news are fetched at all. The results go into
 * signals for the template, while the reCAPTCHA key is kept in a plain field for the scripts.
 * Title, description and scripts read this state, so they are only complete after loadData.
 */
import { Component, computed, inject, signal } from '@angular/core';
import { CompetitionsService } from '@app/events/data/competitions.service';
import { ClubProductsService } from '@app/payments/products/data/club-products.service';
import { EmailService } from '@app/shared/data/email.service';
import { hasRefusedToBeNamed, isInCurrentSeason } from '@common/members';
import type { Contact, ContactLabel, TeamSitePage, TrainingTime } from '@common/wire/contacts';
import type { Competition } from '@common/wire/events';
import type { BlockContact } from '@common/wire/website';
import { type SectionNewsItem, WebDataService } from '../../data/web-data.service';
import { DrawnMembersService } from '../drawn-members.service';
import { waitForData } from '../loaded';
import { NewsCardComponent } from '../news-card.component';
import { RecaptchaKeyService } from '../recaptcha-key.service';
import { pageAddress, safeExternalUrl } from '../site-address';
import { SitePageComponent } from '../site-component';
import { SiteFeedComponent } from '../site-feed.component';
import { SiteFrameComponent } from '../site-frame.component';
import { SiteHeadingComponent } from '../site-heading.component';
import { SiteHtmlPipe } from '../site-html.pipe';
import { SiteLanguageService } from '../site-language.service';
import { SitePersonComponent } from '../site-person.component';
import { recaptchaScript } from '../site-shell';
import { SiteTeamHeaderComponent, teamPath } from '../site-team-header.component';
import { SiteTeamsService, teamPictureUrl } from '../site-teams.service';
import { SiteWordPipe } from '../site-word.pipe';
import { include } from '../template-tags';

const MAX_RECENT_ARTICLES = 3;

/**
 * An account to show in the page's feeds. createFeed is the only place that makes one, and it
 * leaves out blank handles.
 */
interface SocialFeed {
  label: string;
  network: 'twitter' | 'instagram';
  handle: string;
}

/** Creates a team's social media feed. Returns undefined if no account was entered for the selected network. */
function createFeed(
  selectedNetwork: string | undefined,
  label: string,
  twitterHandle: string | undefined,
  instagramHandle?: string,
): SocialFeed | undefined {
  // Anything other than 'instagram' counts as Twitter, including a network that was never chosen.
  // A team with only an Instagram handle and no chosen network therefore gets no feed.
  const network = selectedNetwork === 'instagram' ? 'instagram' : 'twitter';
  const handle = network === 'instagram' ? instagramHandle : twitterHandle;
  return handle?.trim() ? { label, network, handle } : undefined;
}

/** Search engines show about this number of characters of a description. */
const MAX_DESCRIPTION_LENGTH = 160;

/** The main page of a team, with its introduction, matches, training times and contacts. */
@Component({
  selector: 'app-web-team-page',
  imports: [
    NewsCardComponent,
    SiteFeedComponent,
    SiteFrameComponent,
    SiteHeadingComponent,
    SiteHtmlPipe,
    SitePersonComponent,
    SiteTeamHeaderComponent,
    SiteWordPipe,
  ],
  templateUrl: './web-team-page.component.html',
})
export class WebTeamPageComponent extends SitePageComponent {
  private readonly competitions = inject(CompetitionsService);
  private readonly emails = inject(EmailService);
  protected readonly siteLanguage = inject(SiteLanguageService);
  private readonly members = inject(DrawnMembersService);
  private readonly products = inject(ClubProductsService);
  private readonly recaptchaService = inject(RecaptchaKeyService);
  private readonly teams = inject(SiteTeamsService);
  private readonly webDataService = inject(WebDataService);

  readonly bodyClass = 'team-page';
  protected readonly contactLabel = signal<ContactLabel | undefined>(undefined);
  protected readonly contacts = signal<{ entry: BlockContact; contact: Contact }[]>([]);
  protected readonly season = signal('');
  protected readonly recentNews = signal<SectionNewsItem[]>([]);
  protected readonly comps = signal<Competition[]>([]);

  /**
   * Stays empty if the team has no contacts to show, because loadData then doesn't ask for a key.
   */
  private recaptchaKey = '';

  /**
   * Falls back to an empty object, so that readers can take settings from it before the team has
   * loaded. Each missing setting then gets the default of the code that reads it.
   */
  protected readonly pageSettings = computed(
    (): TeamSitePage => this.contactLabel()?.sitesData?.teamPage ?? {},
  );
  protected readonly picture = computed(() => {
    const team = this.contactLabel();
    return team && teamPictureUrl(team, this.siteSettings(), this.club());
  });
  /**
   * The id goes at the end of the path, where TeamFixturesComponent reads it back to find the
   * team.
   */
  protected readonly fixtures = computed(() =>
    include(`team/fixtures/${this.contactLabel()?.contactLabelId}`),
  );
  /** If this page shows the team of a previous season, the address of the same team in the next season. */
  protected readonly nextSeasonUrl = computed(() => {
    const team = this.contactLabel();
    const isFormerTeam = !!team && !isInCurrentSeason(team);
    // A team of the current season gets 0 even if it has a next team. A missing or zero
    // newSeasonId also gives 0, and the address is then empty.
    const nextTeamId = isFormerTeam ? (team.newSeasonId ?? 0) : 0;
    return nextTeamId > 0 ? pageAddress(teamPath(nextTeamId)) : '';
  });
  protected readonly feeds = computed((): SocialFeed[] => {
    const page = this.pageSettings();
    // This one setting switches off all three feeds, including the feed of the club.
    if (!page.incTwitter) return [];

    const teamFeed = createFeed(
      page.stSocial,
      page.stSocialDes || this.siteLanguage.translate('Team'),
      page.twitterHandle,
      page.teamInstagramHandle,
    );
    const clubHandle = this.siteSettings().socialAccounts?.twitter;
    const clubFeed = createFeed('twitter', this.siteLanguage.translate('club'), clubHandle);
    const leagueFeed = createFeed(
      page.ndSocial,
      page.ndSocialDes || this.siteLanguage.translate('league'),
      page.leagueTwitterHandle,
      page.leagueInstagramHandle,
    );
    // The order is team, club, league, and accounts without a handle drop out. If only the club
    // and the league have one, the list has two feeds with the club first.
    return [teamFeed, clubFeed, leagueFeed].filter((feed) => feed !== undefined);
  });

  override async loadData(): Promise<void> {
    const team = await this.teams.loadPublicTeam(this.page().url);
    // The team must be set before the next line, because pageSettings is computed from it. In the
    // other order the settings would be empty, and the page would have no contacts and no news.
    this.contactLabel.set(team);
    const { hasContacts, contacts = [], recentNews } = this.pageSettings();
    // The defaults are opposite: contacts are shown unless hasContacts is false, but news is only
    // loaded if recentNews is switched on.
    if (hasContacts !== false && contacts.length) {
      this.contacts.set(await this.loadContacts(contacts));
      this.recaptchaKey = await this.recaptchaService.getKey(this.club(), this.preview());
    }
    if (recentNews) {
      const news = await this.webDataService.renderTeamNews(team);
      this.recentNews.set(news.slice(0, MAX_RECENT_ARTICLES));
    }
    await waitForData(this.competitions.watchCompetitions, 'The competitions');
    this.comps.set(await this.competitions.competitionsForTeam(team.contactLabelId));
    // The season is only named for a team of another season. For a current team the text stays
    // empty.
    if (!isInCurrentSeason(team)) {
      this.season.set(await this.loadSeasonTitle(team));
    }
  }

  private async loadContacts(entries: BlockContact[]): Promise<{ entry: BlockContact; contact: Contact }[]> {
    const members = await this.members.loadMembers(entries.map(({ userAccountId }) => userAccountId));
    // Keeps the order in which the contacts were entered. An entry is dropped if its member wasn't
    // found or has refused to be named, so of three entries with a refusal in the second, the
    // first and third remain.
    const contacts = entries.flatMap((entry) => {
      const contact = members.get(entry.userAccountId);
      return contact && !hasRefusedToBeNamed(contact) ? [{ entry, contact }] : [];
    });
    // Ids are only encrypted for the contacts that remain. Promise.all keeps their order, but a
    // single failure makes the whole page fail to load.
    return Promise.all(
      contacts.map(async ({ entry, contact }) => ({ contact, entry: await this.addEncryptedId(entry) })),
    );
  }

  override scripts(): string {
    return recaptchaScript(this.recaptchaKey);
  }

  override title(): string {
    return this.contactLabel()?.name ?? '';
  }

  /** The beginning of the team's introduction, or else a general text. */
  override description(): string {
    const { showIntro, introText = '' } = this.pageSettings();
    // An introduction that is switched off, or that has tags but no text, ends up empty here and
    // leads to the general description.
    const introduction = showIntro ? toPlainText(introText) : '';
    if (!introduction) {
      const names = { team: this.title(), club: this.club().title };
      return this.siteLanguage.translate('{team} at {club}: matches, training and contacts.', names);
    }
    if (introduction.length <= MAX_DESCRIPTION_LENGTH) return introduction;

    // Takes 157 characters and removes everything from the last space on, so that no word is cut
    // in half. A text that stops at "our under-tw" becomes "our…". A text without spaces keeps all
    // 157 characters, and with the ellipsis the result has at most 158.
    const withoutLastWord = introduction.slice(0, MAX_DESCRIPTION_LENGTH - 3).replace(/\s+\S*$/, '');
    return `${withoutLastWord}…`;
  }

  /** Adds an encrypted id to a member whom visitors can write to. */
  private async addEncryptedId(entry: BlockContact): Promise<BlockContact> {
    // Makes a copy, so the entry in the team's settings stays as it was.
    return { ...entry, encryptId: await this.emails.getEmbedEncryptedId(entry.userAccountId) };
  }

  protected subPageUrl(subPage: 'calendar' | 'news' | 'squad'): string {
    return pageAddress(teamPath(this.contactLabel()?.contactLabelId ?? 0, subPage));
  }

  /** The time of a training session, for example "18:00-19:30", or "@18:00" if no end is known. */
  protected trainingTimeText({ time, endTime }: TrainingTime): string {
    if (!time) return '';
    return endTime ? `${time}-${endTime}` : `@${time}`;
  }

  /**
   * Only a league uses flId. For a cup, or a league whose flId gives no address, the link goes to
   * the website, and the result can be null if that gives none either.
   */
  protected leagueUrl({ website, competitionData }: Competition): string | null {
    const { compType, flId } = competitionData;
    // `flId` is usually the address of the league table, but it can also be a number. Then link to the competition's
    // website.
    const tableUrl = compType === 'League' && flId ? safeExternalUrl(flId) : null;
    return tableUrl ?? safeExternalUrl(website ?? '');
  }

  private async loadSeasonTitle({ archiveSeasonId }: ContactLabel): Promise<string> {
    // A failed request becomes false, so the page is still rendered, just without the name of the
    // season. Without this catch, loadData would fail over a detail.
    const seasons = await this.products.getAllClubSeasons({ remembered: true }).catch(() => false as const);
    if (!seasons) return '';

    const season = seasons.find(({ clubSeasonId }) => clubSeasonId === archiveSeasonId);
    return season?.title ?? '';
  }
}

function toPlainText(html: string): string {
  // The content of a template element is inert: its scripts don't run and its pictures aren't
  // fetched while the text is read.
  const container = document.createElement('template');
  // Without these spaces, the last word of a paragraph would be joined with the first word of the next one.
  container.innerHTML = html.replace(/<\/(p|div|li)>|<br\s*\/?>/gi, ' ');
  const text = container.content.textContent ?? '';
  // Line breaks, non-breaking spaces and the spaces added above shrink to single spaces.
  // "<p>Hello</p><p>all&nbsp;of you</p>" becomes "Hello all of you". The description's length is
  // measured on this text, so markup doesn't count.
  return text.replace(/\s+/g, ' ').trim();
}
