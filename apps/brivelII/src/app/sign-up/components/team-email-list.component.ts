/*
 * Builds an address for each team that the parent passes in, and shows it beside a button that
 * copies it. The template and `copy` both call `address`, so the copied text follows the same
 * format as the one on screen.
 */
import { Component, inject, input } from '@angular/core';
import { ClipboardService } from '@app/platform/data/clipboard.service';
import { ClubService } from '@app/session/data/club.service';
import { ionic } from '@app/shared/ionic';
import { Environment } from '@common/environment';
import type { ContactLabel } from '@common/wire/contacts';
import { TranslatePipe } from '@ngx-translate/core';

/** Lists the email addresses that forward to a whole team. */
@Component({
  selector: 'app-team-email-list',
  imports: [ionic, TranslatePipe],
  template: `
    @for (team of teams(); track team.name) {
      <p>
        <span>
          {{ 'onboarding.emailTeam' | translate: { name: team.name } }}:
          <em>{{ address(team) }}</em>
        </span>
        <ion-button fill="outline" size="small" (click)="copy(team)">{{
          'onboarding.copy' | translate
        }}</ion-button>
      </p>
    }
  `,
  styles: `
    :host {
      display: grid;
      gap: var(--space-2);
    }
    p {
      display: flex;
      align-items: center;
      gap: var(--space-2);
      font: var(--text-small);
    }
    span {
      flex: 1;
      min-inline-size: 0;
      overflow-wrap: anywhere;
    }
  `,
})
export class TeamEmailListComponent {
  private readonly clipboard = inject(ClipboardService);
  private readonly clubs = inject(ClubService);

  /**
   * Names should be unique within the list, because the template tracks its rows by them.
   */
  readonly teams = input.required<Pick<ContactLabel, 'name' | 'emailUserName'>[]>();

  protected address({ emailUserName }: Pick<ContactLabel, 'emailUserName'>): string {
    // The club's code keeps teams with the same user name in different clubs apart: `u12` in the
    // club `lions` gives `u12.lions` before the @. The club is read on each call, so `copy` uses
    // the one that is current at the click.
    return `${emailUserName}.${this.clubs.getCurrentClub().club}@${Environment.teamMailDomain}`;
  }

  protected async copy(team: Pick<ContactLabel, 'emailUserName'>): Promise<void> {
    const address = this.address(team);
    await this.clipboard.write({ string: address }, address);
  }
}
