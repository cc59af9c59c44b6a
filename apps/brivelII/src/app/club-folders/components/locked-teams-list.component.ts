/*
 * Renders the labels it receives as rows, in the order given, with each name clipped to its row
 * and repeated in a tooltip.
 */
import { Component, input } from '@angular/core';
import { TooltipDirective } from '@app/shared/directives/tooltip.directive';
import { ionic } from '@app/shared/ionic';
import type { ContactLabel } from '@common/wire/contacts';
import { TranslatePipe } from '@ngx-translate/core';

/** Lists the teams and groups that may open a folder. */
@Component({
  selector: 'app-locked-teams-list',
  imports: [ionic, TooltipDirective, TranslatePipe],
  template: `
    <ion-list>
      <ion-list-header>{{ 'clubFolders.visibleTo' | translate }}</ion-list-header>
      @for (label of teamList(); track label.contactLabelId) {
        <ion-item [tooltip]="label.name">
          <ion-label class="clip">{{ label.name }}</ion-label>
        </ion-item>
      }
    </ion-list>
  `,
})
export class LockedTeamsListComponent {
  /**
   * Ids must be unique, because the rows are tracked by `contactLabelId`. An empty list leaves
   * only the header.
   */
  readonly teamList = input.required<ContactLabel[]>();
}
