import { Component, inject } from '@angular/core';
import { StandardHeaderComponent } from '@app/shared/components/standard-header.component';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { TranslatePipe } from '@ngx-translate/core';
import { OutstandingFeesComponent } from '../components/outstanding-fees.component';
import { type FeeKind, feeKinds, TeamPaymentsService } from '../data/team-payments.service';

const icons: Record<FeeKind, string> = {
  individuals: 'people-outline',
  memberships: 'id-card-outline',
  matchFee: 'football-outline',
  training: 'timer-outline',
  social: 'wine-outline',
  fine: 'pricetag-outline',
  donation: 'heart-outline',
  fixed: 'shirt-outline',
  passes: 'ticket-outline',
};

/** What the members of one's teams owe and have paid, by what it is for. */
@Component({
  selector: 'app-team-payments',
  imports: [ionic, OutstandingFeesComponent, StandardHeaderComponent, TranslatePipe],
  template: `
    <ion-header class="ion-no-border">
      <app-standard-header
        [title]="'teamPayments.title' | translate"
        [backButton]="true"
        defaultHref="/app/dashboard"
      />
    </ion-header>
    <ion-content>
      @if (isTreasurer()) {
        <app-outstanding-payments-card doCalc />
      } @else {
        <p>{{ 'teamPayments.intro' | translate }}</p>
      }
      <ion-list>
        @for (kind of kinds; track kind) {
          <ion-item button detail (click)="loadFees(kind)">
            <ion-icon slot="start" [name]="icons[kind]" aria-hidden="true" />
            <ion-label>
              {{ 'teamPayments.heading.' + kind | translate }}
              <p>{{ 'teamPayments.description.' + kind | translate }}</p>
            </ion-label>
          </ion-item>
        }
      </ion-list>
    </ion-content>
  `,
})
export class TeamPaymentsPage {
  private readonly teamPayments = inject(TeamPaymentsService);
  protected readonly isTreasurer = this.teamPayments.isTreasurer;
  protected readonly kinds = feeKinds;
  protected readonly icons = icons;

  protected loadFees(kind: FeeKind): Promise<void> {
    return this.teamPayments.loadFees(kind);
  }
}
