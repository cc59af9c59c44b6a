/*
 * Wraps the statistics box of a team in a page with a header, and works both in a modal and on a
 * navigation stack. The box holds the season and its figures; the header button reaches into it to
 * open the options.
 */
import { Component, inject, input, viewChild } from '@angular/core';
import { ContactLabelIconComponent } from '@app/shared/components/contact-label-icon.component';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import type { ContactLabel } from '@common/wire/contacts';
import type { ClubRecord } from '@common/wire/session';
import { IonNav } from '@ionic/angular/ion-nav';
import { TranslatePipe } from '@ngx-translate/core';
import { TeamStatsBoxComponent } from '../components/team-stats-box.component';
import type { ChosenStats } from '../data/season-stats';

/** The results of a team in a season, with the figures of its members. */
@Component({
  selector: 'app-team-stats',
  imports: [ionic, ModalHeadComponent, ContactLabelIconComponent, TeamStatsBoxComponent, TranslatePipe],
  template: `
    <app-modal-head
      [title]="'teamPage.stats.title' | translate"
      [showBackButton]="isInModal ? undefined : true"
      (backClicked)="stack?.pop()"
    >
      <app-contact-label-icon slot="start" [contactLabel]="contactLabel()" />
      <ion-buttons slot="end">
        <ion-button
          fill="clear"
          [disabled]="!box()?.season?.period()"
          [attr.aria-label]="'teamPage.stats.options' | translate"
          (click)="box()?.statsOptions($event)"
        >
          <ion-icon slot="icon-only" name="ellipsis-horizontal" />
        </ion-button>
      </ion-buttons>
    </app-modal-head>
    <ion-content>
      <app-team-stats-box fullStats [contactLabel]="contactLabel()" [chosenStats]="chosen()" />
    </ion-content>
  `,
  styles: `
    :host {
      --column: 1100px;
    }
    app-contact-label-icon {
      margin-inline-end: var(--space-2);
    }
  `,
})
export class TeamStatsPage extends ModalScreen<void> {
  /**
   * Protected and not private, because the template pops the stack when the back button is tapped.
   * Outside a modal the template asks for that button explicitly.
   */
  protected readonly stack = inject(IonNav, { optional: true });

  readonly contactLabel = input.required<ContactLabel>();
  readonly currentClub = input.required<ClubRecord>();
  /**
   * Handed on to the box as it is. Without a choice from the opener, the box receives undefined.
   */
  readonly chosen = input<ChosenStats>();

  /**
   * Undefined until the view exists, hence the optional calls in the template. The options button
   * stays disabled until the box has a season with a period, so statsOptions isn't called from
   * there before that.
   */
  protected readonly box = viewChild(TeamStatsBoxComponent);
}
