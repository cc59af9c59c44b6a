/*
 * Renders the calendar, news or squad page of one team, with the last segment of the page's
 * address deciding which. `loadData` has to finish first: it checks that the team shows this
 * sub-page and fills the signals that the template reads. The title, description, scripts and
 * additional file are then derived from the same signals and from the reCAPTCHA key, so reading
 * them earlier gives a page without its team name or data.
 */
import { Component, computed, inject, signal } from '@angular/core';
import { GeneralUtilsService } from '@app/shared/data/general-utils.service';
import { SafePipe } from '@app/shared/pipes/safe.pipe';
import type { ContactLabel } from '@common/wire/contacts';
import type { PublishFile } from '@common/wire/website';
import { createNewsFile, type SectionNewsItem, WebDataService } from '../../data/web-data.service';
import { DrawnMembersService } from '../drawn-members.service';
import { RecaptchaKeyService } from '../recaptcha-key.service';
import { calendarScript, SiteCalendarComponent } from '../site-calendar.component';
import {
  type CalendarEvents,
  calendarFileName,
  createCalendarFile,
  SiteCalendarService,
} from '../site-calendar.service';
import { SitePageComponent } from '../site-component';
import { SiteFrameComponent } from '../site-frame.component';
import { SiteLanguageService } from '../site-language.service';
import { SiteNewsListComponent } from '../site-news-list.component';
import { recaptchaScript } from '../site-shell';
import { SiteTeamHeaderComponent, type TeamSubPage } from '../site-team-header.component';
import { SiteTeamsService, teamPictureUrl } from '../site-teams.service';
import { SiteWordPipe } from '../site-word.pipe';
import { emptyMarkup, SquadHtmlService, squadRows } from '../squad-html.service';

/**
 * The keys are the last segment of the address, and the values are the switches in the team's
 * `sitesData`. `menu-teams.ts` holds the same table. If the two differ, the menu can link to a
 * page that refuses to render.
 */
const settingBySubPage = { calendar: 'hasCalendar', news: 'hasNews', squad: 'hasSquad' } as const;
/**
 * The placeholder `{team}` stays in the text that is translated, so one translation serves all
 * teams. `description` supplies the name.
 */
const descriptionBySubPage = {
  calendar: 'Matches, training and socials of {team}.',
  news: 'News from {team}.',
  squad: 'Who plays for {team}.',
} as const;

/** The page with a team's calendar, news or squad. */
@Component({
  selector: 'app-web-team-sub-page',
  imports: [
    SafePipe,
    SiteCalendarComponent,
    SiteFrameComponent,
    SiteNewsListComponent,
    SiteTeamHeaderComponent,
    SiteWordPipe,
  ],
  template: `
    <app-site-frame>
      @if (contactLabel(); as team) {
        <section class="team" id="content">
          <app-site-team-header [contactLabel]="team" [subPage]="subPage()" [picture]="picture()" />
          @switch (subPage()) {
            @case ('calendar') {
              @if (events(); as events) {
                <app-site-calendar
                  [club]="club()"
                  [events]="events"
                  [calData]="calData()"
                  [preview]="preview()"
                />
              }
            }
            @case ('news') {
              <section class="news-middle">
                <div class="container">
                  <app-site-news-list [preview]="preview()" [items]="newsPages()" [vPage]="vPage()" />
                </div>
              </section>
            }
            @case ('squad') {
              <section class="team-three">
                @if (teamDataHTML().value) {
                  <div class="container" [innerHTML]="teamDataHTML() | safe: 'own'"></div>
                } @else {
                  <div class="container">
                    <p class="empty">{{ 'Squad not published' | siteWord }}</p>
                  </div>
                }
              </section>
            }
          }
        </section>
      }
    </app-site-frame>
  `,
})
export class WebTeamSubPageComponent extends SitePageComponent {
  private readonly calendar = inject(SiteCalendarService);
  private readonly siteLanguage = inject(SiteLanguageService);
  private readonly members = inject(DrawnMembersService);
  private readonly squadHtml = inject(SquadHtmlService);
  private readonly recaptchaService = inject(RecaptchaKeyService);
  private readonly teams = inject(SiteTeamsService);
  private readonly generalUtils = inject(GeneralUtilsService);
  private readonly webDataService = inject(WebDataService);

  protected readonly contactLabel = signal<ContactLabel | undefined>(undefined);
  protected readonly events = signal<CalendarEvents | undefined>(undefined);
  protected readonly newsPages = signal<SectionNewsItem[]>([]);
  /**
   * Starts as empty markup, for which the template shows "Squad not published".
   */
  protected readonly teamDataHTML = signal(emptyMarkup);

  /**
   * A plain field and not a signal, because the template doesn't use it. `loadSquad` sets it, and
   * `scripts` reads it afterwards.
   */
  private recaptchaKey = '';

  /**
   * The cast isn't checked here. It relies on the address pattern in `page-types.ts`, which admits
   * just these three endings: "teams/team/12/squad" gives "squad".
   */
  protected readonly subPage = computed(() => this.page().url.split('/').at(-1) as TeamSubPage);
  /**
   * Undefined until the team is loaded.
   */
  protected readonly picture = computed(() => {
    const team = this.contactLabel();
    return team && teamPictureUrl(team, this.siteSettings(), this.club());
  });
  /**
   * The calendar component and `extraFile` both use this name, so the page and its published
   * calendar file refer to the same file.
   */
  protected readonly calData = computed(() =>
    calendarFileName(this.generalUtils.getDirectoryFromId(this.club().dravoVoucherId), this.page().url),
  );

  get bodyClass(): string {
    return `team-page team-${this.subPage()}`;
  }

  override async loadData(): Promise<void> {
    const subPage = this.subPage();
    const team = await this.teams.loadPublicTeam(this.page().url);
    // A missing setting counts as switched off, so a sub-page has to be switched on explicitly.
    const isSubPagePublic = !!team.sitesData?.[settingBySubPage[subPage]];
    // The message is a translation key that starts with "website.", so `failureReasonKey` passes
    // it on instead of the general reason.
    if (!isSubPagePublic) throw new Error('website.reason.offTeam');

    // Set after the check, because the template draws nothing inside the frame until a team is
    // present.
    this.contactLabel.set(team);
    if (subPage === 'calendar') {
      this.events.set(await this.calendar.teamCalendar(team, this.club()));
    } else if (subPage === 'news') {
      this.newsPages.set(await this.webDataService.renderTeamNews(team));
    } else if (subPage === 'squad') {
      await this.loadSquad(team);
    }
  }

  private async loadSquad({ contactLabelId, sitesData }: ContactLabel): Promise<void> {
    // Without a saved squad the list is empty, and `loadMembers` then sends no request.
    const squad = sitesData?.squadData?.squadInfo ?? [];
    const memberIds = squad.map(({ userAccountId }) => userAccountId);
    // The map lacks people who have left the club or the team, even if the saved squad still names
    // them. Squad entries without an account id are skipped as well.
    const members = await this.members.loadTeamMembers(contactLabelId, memberIds);
    // When publishing, a key that can't be loaded throws here, so the squad page fails as a whole.
    // A preview continues with an empty key.
    this.recaptchaKey = await this.recaptchaService.getKey(this.club(), this.preview());
    const squadHtml = await this.squadHtml.buildTeamDataHtml(squadRows(squad, members));
    this.teamDataHTML.set(squadHtml);
  }

  private teamName(): string {
    return this.contactLabel()?.name ?? '';
  }

  override title(): string {
    // For the squad page this translates "{team} squad" and passes the team's name separately.
    return this.siteLanguage.translate(`{team} ${this.subPage()}`, { team: this.teamName() });
  }

  override description(): string {
    const text = descriptionBySubPage[this.subPage()];
    return this.siteLanguage.translate(text, { team: this.teamName() });
  }

  override scripts(): string {
    const isCalendar = this.subPage() === 'calendar';
    return isCalendar ? calendarScript : recaptchaScript(this.recaptchaKey);
  }

  override extraFile(): PublishFile | undefined {
    switch (this.subPage()) {
      case 'news':
        return createNewsFile(this.page().url, this.newsPages());
      case 'calendar':
        // The file is created even if the team has no events, with an empty list of entries.
        return createCalendarFile(this.calData(), this.events()?.entries ?? []);
      default:
        // The squad page has no additional file, and `findAndPublish` then sends just the page and
        // its parts.
        return undefined;
    }
  }
}
