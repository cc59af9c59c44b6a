import { Component, computed, inject, resource } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { ManageService } from '@app/manage-club/data/manage.service';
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

/** A date counts as typed after this pause. */
const TYPED = 1000;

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
      @let names = teams();
      <app-loading-state class="onTop" [value]="names" (retry)="required.reload()" />
      @if (names && names.length) {
        <ion-list>
          <ion-item>
            <ion-input
              type="date"
              labelPlacement="stacked"
              [label]="'manageClub.memReq.dueDate' | translate"
              [value]="day()"
              (ionChange)="dateTyped($event.target)"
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
  private readonly cps = inject(ClubProductsService);
  private readonly dates = inject(DateTimeService);
  private readonly manage = inject(ManageService);
  private readonly navigation = inject(NavController);
  private readonly toasts = inject(ToastService);
  private readonly labels = toSignal(inject(ContactLabelService).currentContactLabels);

  private typing?: ReturnType<typeof setTimeout>;

  protected readonly required = resource({
    loader: async () => {
      const season = await this.cps.getCurrentClubSeason();
      if (!season) return season ?? { clubSeasonId: -1, rows: [] };
      const answer = await this.cps.getSeasonRequiredProducts(season.clubSeasonId);
      return answer && { clubSeasonId: season.clubSeasonId, rows: answer.stripeProductLabels };
    },
  });
  private readonly known = computed(
    () => (this.required.hasValue() && this.required.value()) || { clubSeasonId: -1, rows: [] },
  );
  protected readonly day = computed(() => {
    const due = this.known().rows[0]?.requiredDueDate ?? -1;
    return due > 0 ? this.dates.toFormat(due, 'yyyy-MM-dd') : '';
  });
  /** The names of these teams: undefined while they load, and false if that failed. */
  protected readonly teams = computed<Loadable<string[]>>(() => {
    const [answer, labels] = [this.required.hasValue() && this.required.value(), this.labels()];
    if (this.required.error() || (this.required.hasValue() && !answer && !this.required.isLoading()))
      return false;
    if (!answer || !labels) return undefined;
    const ids = new Set(answer.rows.map(({ contactLabelId }) => contactLabelId));
    return labels.filter((label) => isLive(label) && ids.has(label.contactLabelId)).map(({ name }) => name);
  });

  ionViewWillEnter(): void {
    this.manage.setChildOpen('products');
  }

  protected async openProducts(): Promise<void> {
    await this.navigation.navigateBack('/app/manage/products');
  }

  /** Waits until the user has finished typing, because the field changes with each key. */
  protected dateTyped(field: HTMLIonInputElement): void {
    clearTimeout(this.typing);
    if (this.dueIn(field)) {
      this.typing = setTimeout(() => void this.updateDate(field), TYPED);
    }
  }

  /** Saves the due date. If that fails, the field shows the stored date again. */
  protected async updateDate(field: HTMLIonInputElement): Promise<void> {
    clearTimeout(this.typing);
    if (String(field.value ?? '') === this.day()) return;

    const requiredDueDate = this.dueIn(field);
    const { clubSeasonId } = this.known();
    const rows =
      requiredDueDate && (await this.cps.setSeasonRequiredProducts({ clubSeasonId, requiredDueDate }));
    if (!rows) {
      field.value = this.day();
      return;
    }

    this.required.set({ clubSeasonId, rows });
    void this.toasts.presentToast('manageClub.memReq.saved');
  }

  /** The end of the entered day, or false while the year is incomplete. */
  private dueIn({ value }: HTMLIonInputElement): number | false {
    const date = this.dates.fromISO(String(value ?? ''));
    return date.year >= 2000 && date.endOf('day').toMillis();
  }
}
