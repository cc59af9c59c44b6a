/*
 * Ranks the members of one team by their activity in a week or on a single day, and lets the
 * person change the period, the chart type and the member filter. Contacts, team and filter give
 * the list of members. That list and the shown period are the parameters of a resource that loads
 * the activity, and its result is ranked into the rows of the template. A new member list or
 * period therefore leads to a load, while a new chart type just ranks the loaded figures again.
 */
import {
  ApplicationRef,
  Component,
  computed,
  inject,
  input,
  linkedSignal,
  resource,
  signal,
} from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { LanguageService } from '@app/platform/data/language.service';
import { PlatformService } from '@app/platform/data/platform.service';
import { UserFacingError } from '@app/platform/data/user-facing-error';
import { UserAccountService } from '@app/session/data/user-account.service';
import { LoadingStateComponent } from '@app/shared/components/loading-state.component';
import { UserImageComponent } from '@app/shared/components/user-image.component';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { shallowEqualComputed } from '@app/shared/shallow-equal-computed';
import { fullName } from '@common/members';
import type { Contact, ContactLabel } from '@common/wire/contacts';
import { IonNav } from '@ionic/angular/ion-nav';
import { TranslatePipe } from '@ngx-translate/core';
import { StrivoHeaderComponent } from '../components/strivo-header.component';
import { StrivoWeekBarComponent } from '../components/strivo-week-bar.component';
import {
  canSeeLeague,
  type ChartType,
  consecutiveDays,
  hasMixOfPlayers,
  type LeagueFilter,
  leagueMembers,
  rankMembers,
  startOfWeek,
} from '../data/fitness-league';
import { FitnessWeek, type PeriodType } from '../data/fitness-week';
import { HealthService } from '../data/health.service';
import { LeagueChoicesService } from '../data/league-choices.service';
import { ShareLeagueService } from '../data/share-league.service';

/** The fitness league of a team for a week or a day, with the most active member first. */
@Component({
  selector: 'app-strivo-team-league',
  imports: [
    ionic,
    LoadingStateComponent,
    StrivoHeaderComponent,
    StrivoWeekBarComponent,
    TranslatePipe,
    UserImageComponent,
  ],
  template: `
    <ion-header>
      <app-strivo-header [heading]="contactLabel().name">
        @if (contact(); as contact) {
          <ion-button fill="clear" [attr.aria-label]="fullName(contact)" (click)="openContactStats(contact)">
            <app-user-image slot="icon-only" [contact]="contact" size="small" />
          </ion-button>
        }
        @if (hasMixOfPlayers()) {
          <ion-button
            fill="clear"
            [attr.aria-label]="'strivo.filter.title' | translate"
            (click)="filterTeam()"
          >
            <ion-icon slot="icon-only" [name]="filter() ? 'funnel' : 'funnel-outline'" />
          </ion-button>
        }
        @if (showShare && week.periodType() === 'weeks') {
          <ion-button
            fill="clear"
            [disabled]="!viewTeam()?.length"
            [attr.aria-label]="'strivo.share' | translate"
            (click)="share()"
          >
            <ion-icon slot="icon-only" name="share-outline" />
          </ion-button>
        }
      </app-strivo-header>
    </ion-header>
    <ion-content>
      <ion-segment [value]="week.periodType()" (ionChange)="changeSection($event.detail.value)">
        <ion-segment-button value="weeks">{{ 'strivo.weeks' | translate }}</ion-segment-button>
        <ion-segment-button value="days">{{ 'strivo.days' | translate }}</ion-segment-button>
      </ion-segment>
      <app-strivo-week-bar [week]="week" [(chartType)]="chartType" />
      <div class="card list" [attr.aria-busy]="!viewTeam()">
        @for (row of viewTeam(); track row.contact.userAccountId) {
          <button
            type="button"
            [class.top]="row[chartType()] && row.position < 4"
            (click)="openContactStats(row.contact)"
          >
            <span class="place">{{ row.position }}</span>
            <app-user-image [contact]="row.contact" aria-hidden="true" />
            <span class="what">
              <strong class="clip">{{ row.contact.firstName }} {{ row.contact.lastName }}</strong>
              @if (row.steps || row.minutes) {
                <span>{{ formatNumber(row[chartType()]) }} {{ 'strivo.' + chartType() | translate }}</span>
                <span class="bar"><span [style.inline-size.%]="row.share"></span></span>
              } @else {
                <span class="soft">{{ 'strivo.noData' | translate }}</span>
              }
            </span>
          </button>
        } @empty {
          @if (viewTeam()) {
            <p class="empty">{{ (canSeeLeague() ? 'strivo.nobody' : 'strivo.onlyTeam') | translate }}</p>
          } @else {
            <app-loading-state [value]="activityResource" (retry)="activityResource.reload()">
              <div class="wait"><ion-skeleton-text /><ion-skeleton-text /><ion-skeleton-text /></div>
            </app-loading-state>
          }
        }
      </div>
    </ion-content>
  `,
  styleUrl: './strivo.css',
})
export class StrivoTeamLeaguePage {
  private readonly leagueChoices = inject(LeagueChoicesService);
  private readonly health = inject(HealthService);
  private readonly language = inject(LanguageService);
  private readonly sharing = inject(ShareLeagueService);
  /**
   * Null if no navigation stack surrounds the page. In that case openContactStats pushes nothing.
   */
  private readonly stack = inject(IonNav, { optional: true });
  private readonly application = inject(ApplicationRef);
  /**
   * Undefined until the address book emits for the first time. The member list, and with it the
   * activity request, waits for that.
   */
  private readonly contacts = toSignal(inject(AddressBookService).watchViewAddressBook());
  /**
   * True outside the native app. The template also asks for the 'weeks' period, so the share
   * button doesn't appear for a single day.
   */
  protected readonly showShare = !inject(PlatformService).isNative;

  readonly contactLabel = input.required<ContactLabel>();
  /** A button in the header opens the page with this member's activity. */
  readonly contact = input<Pick<Contact, 'userAccountId' | 'firstName' | 'lastName'>>();
  /** The start of the week that the previous page has shown. */
  readonly startOfWeek = input<number>();

  readonly shownFilter = input<LeagueFilter>('');

  /**
   * Gets the input signal itself and not its value, because Angular binds inputs after the field
   * initialisers have run. Reading the signal here would give undefined.
   */
  protected readonly week = new FitnessWeek(this.startOfWeek);
  /**
   * Besides the ranking, this value names the field that the template reads from a row and the end
   * of a translation key: 'steps' shows row.steps with the text 'strivo.steps'. A chart type needs
   * both.
   */
  protected readonly chartType = signal<ChartType>('steps');
  /**
   * Starts with the filter from the input, and filterTeam can overwrite it. If the input changes
   * later, the linked signal drops the person's choice and takes the new input.
   */
  protected readonly filter = linkedSignal(() => this.shownFilter());
  /**
   * Inside the callback, the bare name means the imported function and not this field. Until the
   * contacts arrive, it judges an empty list.
   */
  protected readonly hasMixOfPlayers = computed(() =>
    hasMixOfPlayers(this.contacts() ?? [], this.contactLabel()),
  );
  private readonly members = computed(() => {
    const contacts = this.contacts();
    // Undefined means that the contacts haven't arrived. An empty array is different: it still
    // goes on to the loader and ends as an empty league.
    return contacts && leagueMembers(contacts, this.contactLabel(), this.filter());
  });

  /** The members' activity in the shown week or on the shown day. */
  protected readonly activityResource = resource({
    params: shallowEqualComputed(() => {
      const members = this.members();
      const start = this.week.start();
      const isWeek = this.week.periodType() === 'weeks';
      // For 'weeks' the loader gets the run of days from the start, for 'days' an array with just
      // the start itself. Undefined parameters keep the resource idle, so nothing is requested
      // before the members are known.
      return members ? { members, days: isWeek ? consecutiveDays(start) : [start] } : undefined;
    }),
    loader: async ({ params: { members, days } }) => {
      const memberIds = members.map(({ userAccountId }) => userAccountId);
      const activity = await this.health.findFitnessActivity(memberIds, days);
      // The service has already shown an error message.
      if (!activity) throw new UserFacingError();
      // The members travel with their activity, so that viewTeam ranks the people whose figures
      // were requested, even if the member list has changed since.
      return { members, activity };
    },
  });
  protected readonly viewTeam = computed(() => {
    // A reload keeps the old value, so the loading check is what hides the old rows meanwhile. The
    // hasValue check must come before value(), which throws after a failed load. Undefined makes
    // the template show the loading state with its retry, while an empty array shows a text.
    if (this.activityResource.isLoading() || !this.activityResource.hasValue()) return undefined;
    const { members, activity } = this.activityResource.value();
    return rankMembers(members, activity, this.chartType());
  });

  /**
   * With requireSync, toSignal throws if the stream has no value at once. In return, the signal's
   * type doesn't include undefined.
   */
  private readonly currentUser = toSignal(inject(UserAccountService).currentUser, { requireSync: true });
  /**
   * Picks the text for an empty list: 'strivo.nobody' if true, 'strivo.onlyTeam' if false.
   */
  protected readonly canSeeLeague = computed(() => canSeeLeague(this.currentUser(), this.contactLabel()));

  protected readonly fullName = fullName;

  protected formatNumber(value: number): string {
    // Rounds first, so that no decimals appear, then groups the digits for the current language:
    // 1234.5 becomes 1235 and, in English, "1,235".
    return Math.round(value).toLocaleString(this.language.current());
  }

  protected changeSection(section: unknown): void {
    // The cast checks nothing. It relies on the segment buttons, whose values 'weeks' and 'days'
    // must stay equal to the period types.
    this.week.setPeriodType(section as PeriodType);
  }

  protected async openContactStats({ userAccountId }: Pick<Contact, 'userAccountId'>): Promise<void> {
    // The import loads the personal page when somebody opens it, not together with this page.
    const { StrivoPersonalPage } = await import('./strivo-personal.page');
    // The shown period may be a day in the middle of a week, so its start is converted to the
    // start of that week. The filter and the team go along as the current choices.
    await this.stack?.push(StrivoPersonalPage, {
      userAccountId,
      startOfWeek: startOfWeek(this.week.start()),
      shownFilter: this.filter(),
      shownTeam: this.contactLabel(),
    });
  }

  protected async filterTeam(): Promise<void> {
    const filter = await this.leagueChoices.chooseFilter(this.filter());
    // Undefined means that no filter was chosen, and the league stays as it is. Another result
    // changes the members, which leads to a new request.
    if (filter !== undefined) {
      this.filter.set(filter);
    }
  }

  protected async share(): Promise<void> {
    const rows = this.viewTeam() ?? [];
    // The share button exists just for 'weeks', so this is the start of a week and not of a chosen
    // day.
    const monday = this.week.start();
    await this.sharing.share(this.contactLabel(), rows, this.chartType(), monday, this.application);
  }
}
