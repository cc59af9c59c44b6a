import { Component } from '@angular/core';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { TranslatePipe } from '@ngx-translate/core';

/** Shown beside the list of teams until one is selected. */
@Component({
  selector: 'app-no-team-selected',
  imports: [ionic, TranslatePipe],
  template: `
    <ion-content>
      <div class="empty">
        <span><ion-icon name="people-outline" /></span>
        <h2>{{ 'website.teamsPage.select' | translate }}</h2>
        <p>{{ 'website.teamsPage.selectMore' | translate }}</p>
      </div>
    </ion-content>
  `,
  styles: `
    .empty {
      min-block-size: 70vh;
      align-content: center;
    }
    span {
      display: grid;
      place-items: center;
      inline-size: 96px;
      block-size: 96px;
      border-radius: 50%;
      background: var(--first-tint);
      color: var(--first-text);
    }
    ion-icon {
      font-size: 44px;
    }
  `,
})
export class NoTeamSelectedPage {}
