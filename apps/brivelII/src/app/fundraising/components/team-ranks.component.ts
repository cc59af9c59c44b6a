/*
 * Sorts the teams by the amount raised and prints them as a ranking, taking each place from the
 * position in the sorted list. One flag, showSixWeeks, goes to the sorting, the amounts and the
 * payer counts, so that all three refer to the same period. The order is worked out again when the
 * teams or the flag change.
 */
import { Component, computed, input } from '@angular/core';
import { ContactLabelIconComponent } from '@app/shared/components/contact-label-icon.component';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { contributionOf, payerCount, sortByContribution, type TeamContribution } from '@common/leaderboard';
import { TranslatePipe } from '@ngx-translate/core';
import { formatPounds } from '../data/pounds';

/** Lists the teams by the amount that they have raised. The first three get a medal. */
@Component({
  selector: 'app-team-ranks',
  imports: [ionic, ContactLabelIconComponent, TranslatePipe],
  template: `
    @for (team of sortedTeams(); track team.contactLabel.contactLabelId) {
      <div>
        <b [class]="'medal-' + $index">{{ $index + 1 }}</b>
        <app-contact-label-icon [contactLabel]="team.contactLabel" />
        <span>
          {{ team.teamName }}
          <strong>{{ formatPounds(contributionOf(team, showSixWeeks())) }}</strong>
        </span>
        <small
          [attr.aria-label]="'leaderboard.payers' | translate: { count: payerCount(team, showSixWeeks()) }"
        >
          <ion-icon size="small" name="people-outline" />{{ payerCount(team, showSixWeeks()) }}
        </small>
      </div>
    }
  `,
  styles: `
    :host {
      display: block;
      container-type: inline-size;
    }
    div {
      display: flex;
      align-items: center;
      gap: var(--space-2);
      min-block-size: 60px;
    }
    div + div {
      border-block-start: 1px solid var(--line);
    }
    b {
      display: grid;
      place-items: center;
      flex: none;
      inline-size: 30px;
      block-size: 30px;
      border-radius: 50%;
      font: var(--kit-small);
    }
    .medal-0 {
      background: var(--club-first);
      color: var(--on-first);
    }
    .medal-1 {
      background: var(--club-second);
      color: var(--on-second);
    }
    .medal-2 {
      background: var(--sunk);
    }
    /* On a phone, the amount is below the name, so that the name has enough room. */
    span {
      flex: 1;
      min-inline-size: 0;
      padding-block: var(--space-1);
    }
    strong {
      display: block;
      font: var(--kit-title);
    }
    @container (min-width: 440px) {
      span {
        display: flex;
        align-items: center;
        justify-content: space-between;
        gap: var(--space-2);
      }
    }
    small {
      display: flex;
      align-items: center;
      gap: 4px;
      min-inline-size: 44px;
      font: var(--text-note);
    }
  `,
})
export class TeamRanksComponent {
  /**
   * The incoming order isn't used as the ranking. Each contactLabelId should occur once, because
   * the template tracks the rows by it.
   */
  readonly teams = input.required<TeamContribution[]>();
  readonly showSixWeeks = input(false);

  /**
   * Places are simply index plus one, so two teams with equal amounts still get different numbers.
   * Indexes 0 to 2 have medal styles; from index 3 on, the class has no rule and the number stays
   * plain.
   */
  protected readonly sortedTeams = computed(() =>
    sortByContribution(this.teams(), { isSixWeeks: this.showSixWeeks() }),
  );
  protected readonly formatPounds = formatPounds;
  /**
   * The template has to pass the same flag here as the sorting uses, or the amounts could
   * contradict the order.
   */
  protected readonly contributionOf = contributionOf;
  protected readonly payerCount = payerCount;
}
