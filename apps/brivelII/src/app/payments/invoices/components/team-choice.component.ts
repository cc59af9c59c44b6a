import { Component, computed, inject, input } from '@angular/core';
import { ionic } from '@app/shared/ionic';
import { NavController } from '@ionic/angular/nav-controller';
import { TranslatePipe } from '@ngx-translate/core';
import { type FeeKind, TeamPaymentsService, WHOLE_CLUB } from '../data/team-payments.service';

/** Whose payments a page shows, for who has several teams. */
@Component({
  selector: 'app-team-choice',
  imports: [ionic, TranslatePipe],
  template: `
    @if (teams().length > 1 || isClubWide()) {
      <ion-select
        labelPlacement="stacked"
        interface="modal"
        [label]="'teamPayments.team' | translate"
        [value]="contactLabelId()"
        (ionChange)="choose($event.detail.value)"
      >
        @if (isClubWide()) {
          <ion-select-option [value]="wholeClub">{{
            'teamPayments.wholeClub' | translate
          }}</ion-select-option>
        }
        @for (team of teams(); track team.contactLabelId) {
          <ion-select-option [value]="team.contactLabelId">{{ team.name }}</ion-select-option>
        }
      </ion-select>
    }
  `,
})
export class TeamChoiceComponent {
  private readonly nav = inject(NavController);
  private readonly teamPayments = inject(TeamPaymentsService);

  readonly kind = input.required<FeeKind>();
  readonly contactLabelId = input.required<number>();

  protected readonly teams = this.teamPayments.teamsIManage;
  protected readonly wholeClub = WHOLE_CLUB;
  protected readonly isClubWide = computed(() => this.teamPayments.isClubWide(this.kind()));

  protected async choose(value: unknown): Promise<void> {
    const id = Number(value);
    if (id === this.contactLabelId()) return;
    this.teamPayments.changeTeam(id);
    // The page stays, and loads the other team.
    await this.nav.navigateForward(`/app/teamPayments/${this.kind()}/${id}`, {
      animated: false,
      replaceUrl: true,
    });
  }
}
