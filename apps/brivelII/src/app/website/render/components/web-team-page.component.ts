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

interface SocialFeed {
  label: string;
  network: 'twitter' | 'instagram';
  handle: string;
}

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

  private recaptchKey = '';

  protected readonly pageSettings = computed(
    (): TeamSitePage => this.contactLabel()?.sitesData?.teamPage ?? {},
  );
  protected readonly picture = computed(() => {
    const team = this.contactLabel();
    return team && teamPictureUrl(team, this.siteSettings(), this.club());
  });
  protected readonly fixtures = computed(() =>
    include(`team/fixtures/${this.contactLabel()?.contactLabelId}`),
  );
  /** If this page shows the team of a previous season, the address of the same team in the next season. */
  protected readonly nextSeasonUrl = computed(() => {
    const team = this.contactLabel();
    const next = team && !isInCurrentSeason(team) ? (team.newSeasonId ?? 0) : 0;
    return next > 0 ? pageAddress(teamPath(next)) : '';
  });
  protected readonly feeds = computed((): SocialFeed[] => {
    const page = this.pageSettings();
    const { incTwitter, stSocial, stSocialDes, ndSocial, ndSocialDes } = page;
    if (!incTwitter) return [];
    const slot = (
      chosen: string | undefined,
      word: string,
      twitter: string | undefined,
      instagram: string | undefined,
    ): SocialFeed[] => {
      const network = chosen === 'instagram' ? 'instagram' : 'twitter';
      const handle = network === 'instagram' ? instagram : twitter;
      return handle?.trim() ? [{ label: word, network, handle }] : [];
    };
    return [
      ...slot(
        stSocial,
        stSocialDes || this.siteLanguage.translate('Team'),
        page.twitterHandle,
        page.teamInstagramHandle,
      ),
      ...slot(
        'twitter',
        this.siteLanguage.translate('club'),
        this.siteSettings().socialAccounts?.twitter,
        undefined,
      ),
      ...slot(
        ndSocial,
        ndSocialDes || this.siteLanguage.translate('league'),
        page.leagueTwitterHandle,
        page.leagueInstagramHandle,
      ),
    ];
  });

  override async loadData(): Promise<void> {
    const team = await this.teams.loadPublicTeam(this.page().url);
    this.contactLabel.set(team);
    const { hasContacts, contacts = [], recentNews } = this.pageSettings();
    if (hasContacts !== false && contacts.length) {
      const members = await this.members.loadMembers(contacts.map(({ userAccountId }) => userAccountId));
      const shown = contacts.flatMap((entry) => {
        const contact = members.get(entry.userAccountId);
        return contact && !hasRefusedToBeNamed(contact) ? [{ entry, contact }] : [];
      });
      this.contacts.set(
        await Promise.all(
          shown.map(async (one) => ({ ...one, entry: await this.addEncryptedId(one.entry) })),
        ),
      );
      this.recaptchKey = await this.recaptchaService.getKey(this.club(), this.preview());
    }
    if (recentNews) {
      this.recentNews.set((await this.webDataService.renderTeamNews(team)).slice(0, MAX_RECENT_ARTICLES));
    }
    await waitForData(this.competitions.watchCompetitions, 'The competitions');
    this.comps.set(await this.competitions.competitionsForTeam(team.contactLabelId));
    if (!isInCurrentSeason(team)) {
      this.season.set(await this.loadSeasonTitle(team));
    }
  }

  override scripts(): string {
    return recaptchaScript(this.recaptchKey);
  }

  override title(): string {
    return this.contactLabel()?.name ?? '';
  }

  override description(): string {
    const { showIntro, introText = '' } = this.pageSettings();
    const box = document.createElement('template');
    box.innerHTML = showIntro ? introText.replace(/<\/(p|div|li)>|<br\s*\/?>/gi, ' ') : '';
    const text = (box.content.textContent ?? '').replace(/\s+/g, ' ').trim();
    if (!text) {
      const names = { team: this.title(), club: this.club().title };
      return this.siteLanguage.translate('{team} at {club}: matches, training and contacts.', names);
    }
    return text.length > 160 ? `${text.slice(0, 157).replace(/\s+\S*$/, '')}…` : text;
  }

  /** Adds an encrypted id to a member whom visitors can write to. */
  private async addEncryptedId(entry: BlockContact): Promise<BlockContact> {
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

  protected leagueUrl({ website, competitionData: { compType, flId } }: Competition): string | null {
    return (compType === 'League' && flId ? safeExternalUrl(flId) : null) ?? safeExternalUrl(website ?? '');
  }

  private async loadSeasonTitle({ archiveSeasonId }: ContactLabel): Promise<string> {
    const seasons = await this.products.getAllClubSeasons({ remembered: true }).catch(() => false as const);
    return (seasons || []).find(({ clubSeasonId }) => clubSeasonId === archiveSeasonId)?.title ?? '';
  }
}
