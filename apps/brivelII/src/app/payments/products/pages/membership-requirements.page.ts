/*
 * Loads the required products of the current season, matches their label ids with the club's
 * contact labels to get team names, and lets the user edit one due date for the season. One
 * resource holds the season id and its rows, and both the date and the names are derived from it.
 * A save runs after a typing pause or on blur, whichever comes first. The rows that it returns
 * replace the resource's value, so the page updates without loading again.
 */
import { Component, computed, inject, resource } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { ManageService } from '@app/home/data/manage.service';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { ToastService } from '@app/platform/data/toast.service';
import { LoadingStateComponent } from '@app/shared/components/loading-state.component';
import { StandardHeaderComponent } from '@app/shared/components/standard-header.component';
import { ionic } from '@app/shared/ionic';
import type { Loadable } from '@common/loadable';
import { isLive } from '@common/members';
import { NavController } from '@ionic/angular/nav-controller';
import { TranslatePipe } from '@ngx-translate/core';
import { ExplainComponent } from '../components/explain.component';
import { ClubProductsService } from '../data/club-products.service';

/** A typed date is saved after this pause. */
const TYPING_PAUSE_MS = 1000;

/** Shows which teams require a membership this season, and sets the due date. */
@Component({
  selector: 'app-membership-requirements',
  imports: [ionic, ExplainComponent, LoadingStateComponent, StandardHeaderComponent, TranslatePipe],
  template: `
    <ion-header>
      <app-standard-header
        [backButton]="true"
        [title]="'manageClub.memReq.title' | translate"
        [defaultHref]="'/app/manage/products'"
      />
    </ion-header>
    <ion-content>
      @let names = teamNames();
      <app-loading-state class="onTop" [value]="names" (retry)="requirementsResource.reload()" />
      @if (names && names.length) {
        <ion-list>
          <ion-item>
            <ion-input
              type="date"
              labelPlacement="stacked"
              [label]="'manageClub.memReq.dueDate' | translate"
              [value]="dueDate()"
              (ionChange)="updateDateAfterPause($event.target)"
              (ionBlur)="updateDate($event.target)"
            />
            <app-explain slot="end" about="dueDate" />
          </ion-item>
        </ion-list>
        <section>
          <h2>{{ 'clubProducts.requiring' | translate }}</h2>
          <ion-list>
            @for (team of names; track team) {
              <ion-item>
                <ion-label>{{ team }}</ion-label>
              </ion-item>
            }
          </ion-list>
        </section>
      } @else if (names) {
        <div class="empty">
          <p>{{ 'manageClub.memReq.noTeams' | translate }}</p>
          <ion-button (click)="openProducts()">{{ 'clubTools.tools.products' | translate }}</ion-button>
        </div>
      }
    </ion-content>
  `,
  styleUrl: './product-steps.css',
})
export class MembershipRequirementsPage {
  private readonly products = inject(ClubProductsService);
  private readonly dates = inject(DateTimeService);
  private readonly manage = inject(ManageService);
  private readonly navigation = inject(NavController);
  private readonly toasts = inject(ToastService);
  /**
   * Undefined until the labels have been emitted, which `teamNames` reports as still loading.
   */
  private readonly labels = toSignal(inject(ContactLabelService).currentContactLabels);

  /**
   * Holds at most one pending save, so each change has to clear it before starting another.
   */
  private typingTimer?: ReturnType<typeof setTimeout>;

  /**
   * Resolves to false on failure instead of throwing, and to an empty list if there is no season.
   * The template thus can tell an error from a club that has no requiring teams.
   */
  protected readonly requirementsResource = resource({
    loader: async () => {
      const season = await this.products.getCurrentClubSeason();
      // The strict comparison matters: any other falsy season means that there is none, not that
      // the request failed.
      if (season === false) return false;
      if (!season) return { clubSeasonId: -1, rows: [] };

      const { clubSeasonId } = season;
      const answer = await this.products.getSeasonRequiredProducts(clubSeasonId);
      return answer ? { clubSeasonId, rows: answer.stripeProductLabels } : false;
    },
  });
  /**
   * Gives `dueDate` and `updateDate` one shape to read, whether the resource is loading, has
   * failed or has rows.
   */
  private readonly loadedRequirements = computed(
    () =>
      (this.requirementsResource.hasValue() && this.requirementsResource.value()) || {
        clubSeasonId: -1,
        rows: [],
      },
  );
  protected readonly dueDate = computed(() => {
    // The first row stands for the whole season, as the date is saved per season and not per team.
    const due = this.loadedRequirements().rows[0]?.requiredDueDate ?? -1;
    // A date input needs exactly this format, and `updateDate` compares the field with it as text.
    return due > 0 ? this.dates.toFormat(due, 'yyyy-MM-dd') : '';
  });
  /** The names of the teams that require a membership: undefined while they load, and false if that failed. */
  protected readonly teamNames = computed<Loadable<string[]>>(() => {
    const resource = this.requirementsResource;
    // False both while loading and after a failure, so the next lines have to separate the two.
    const requirements = resource.hasValue() && resource.value();
    const labels = this.labels();
    // A loader result of false counts as a value for `hasValue()`. Checking `isLoading()` makes a
    // retry show as loading rather than as the old failure.
    const hasFailed = resource.error() || (resource.hasValue() && !requirements && !resource.isLoading());
    if (hasFailed) return false;
    if (!requirements || !labels) return undefined;

    // Several rows can name the same label. The set makes the lookup simple, and filtering the
    // labels lists each label once, in the order of the labels.
    const teamIds = new Set(requirements.rows.map(({ contactLabelId }) => contactLabelId));
    const teams = labels.filter((label) => isLive(label) && teamIds.has(label.contactLabelId));
    return teams.map(({ name }) => name);
  });

  /**
   * Ionic keeps pages alive in its stack, so this hook runs on each visit, whereas `ngOnInit`
   * would run once.
   */
  ionViewWillEnter(): void {
    this.manage.setChildOpen('products');
  }

  protected async openProducts(): Promise<void> {
    await this.navigation.navigateBack('/app/manage/products');
  }

  /** Waits until the user has finished typing, because the field changes with each key. */
  protected updateDateAfterPause(field: HTMLIonInputElement): void {
    // Cleared before the check, so that a date that has become incomplete also cancels the save of
    // the earlier one.
    clearTimeout(this.typingTimer);
    const isDateComplete = this.parseDueDate(field) !== false;
    if (isDateComplete) {
      this.typingTimer = setTimeout(() => void this.updateDate(field), TYPING_PAUSE_MS);
    }
  }

  /** Saves the due date. If that fails, the field shows the stored date again. */
  protected async updateDate(field: HTMLIonInputElement): Promise<void> {
    // Blur can come while the timer is still running. Clearing it prevents a second save of the
    // same date.
    clearTimeout(this.typingTimer);
    // Leaving the field untouched sends no request and shows no toast.
    const isUnchanged = String(field.value ?? '') === this.dueDate();
    if (isUnchanged) return;

    const requiredDueDate = this.parseDueDate(field);
    const { clubSeasonId } = this.loadedRequirements();
    // An incomplete date skips the request and takes the same path as a failed save.
    const savedRows = requiredDueDate
      ? await this.products.setSeasonRequiredProducts({ clubSeasonId, requiredDueDate })
      : false;
    if (!savedRows) {
      field.value = this.dueDate();
      return;
    }

    this.requirementsResource.set({ clubSeasonId, rows: savedRows });
    void this.toasts.presentToast('manageClub.memReq.saved');
  }

  /** The end of the entered day, or false while the year is incomplete. */
  private parseDueDate({ value }: HTMLIonInputElement): number | false {
    // While a year such as 2031 is typed, the field can pass through 0002, 0020 and 0203. Only the
    // full year reaches 2000, so the partial ones aren't saved.
    const date = this.dates.fromISO(String(value ?? ''));
    const isYearComplete = date.year >= 2000;
    // The last millisecond of the day, so the entered day itself still counts as in time.
    return isYearComplete ? date.endOf('day').toMillis() : false;
  }
}
