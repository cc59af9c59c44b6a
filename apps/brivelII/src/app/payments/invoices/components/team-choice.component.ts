/*
 * Offers the teams from TeamPaymentsService in a select and hands a changed choice back to that
 * service, together with the kind of fee. The component doesn't store the choice itself: the
 * current id comes in through contactLabelId. A treasurer gets the select even with one team or
 * none, since the entry for the whole club is there as well.
 */
import { Component, inject, input } from '@angular/core';
import { ionic } from '@app/shared/ionic';
import { TranslatePipe } from '@ngx-translate/core';
import { type FeeKind, TeamPaymentsService, WHOLE_CLUB } from '../data/team-payments.service';

/**
 * Selects the team whose payments are shown. The list of teams is hidden if there is only one. Other controls can be
 * placed beside it.
 */
@Component({
  selector: 'app-team-choice',
  imports: [ionic, TranslatePipe],
  template: `
    @if (teams().length > 1 || isTreasurer()) {
      <ion-select
        labelPlacement="stacked"
        interface="modal"
        [label]="'teamPayments.team' | translate"
        [interfaceOptions]="{ header: 'teamPayments.team' | translate }"
        [value]="contactLabelId()"
        (ionChange)="changeTeam($event.detail.value)"
      >
        <ion-select-option [value]="wholeClubId">{{
          (isTreasurer() ? 'teamPayments.wholeClub' : 'teamPayments.myTeams') | translate
        }}</ion-select-option>
        @for (team of teams(); track team.contactLabelId) {
          <ion-select-option [value]="team.contactLabelId">{{ team.name }}</ion-select-option>
        }
      </ion-select>
    }
    <ng-content />
  `,
  styles: `
    :host {
      display: flex;
      flex-wrap: wrap;
      gap: var(--space-2);
    }
    :host(:empty) {
      display: none;
    }
    ion-select {
      flex: 1;
      min-inline-size: min(100%, 8rem);
    }
  `,
})
export class TeamChoiceComponent {
  private readonly teamPayments = inject(TeamPaymentsService);

  readonly feeKind = input.required<FeeKind>();
  readonly contactLabelId = input.required<number>();

  protected readonly teams = this.teamPayments.teamsIManage;
  /**
   * Templates can only read members of the class, so the imported constant needs a field.
   */
  protected readonly wholeClubId = WHOLE_CLUB;
  protected readonly isTreasurer = this.teamPayments.isTreasurer;

  protected async changeTeam(value: unknown): Promise<void> {
    // The event's value is untyped. As a number, it can be compared strictly with the current id:
    // "12" becomes 12.
    const selectedTeamId = Number(value);
    // Choosing the team that is already shown, such as 12 while contactLabelId is 12, doesn't
    // reach the service.
    const isChanged = selectedTeamId !== this.contactLabelId();
    if (isChanged) {
      await this.teamPayments.changeTeam(this.feeKind(), selectedTeamId);
    }
  }
}
