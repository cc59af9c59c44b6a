import { Component, inject } from '@angular/core';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { UserActionService } from '@app/shared/data/user-action.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { PopoverController } from '@ionic/angular/popover-controller';
import { TranslatePipe } from '@ngx-translate/core';
import { SEEN_POLL_PROMPT } from '../data/polls.service';

/** A tip, shown once, that explains how to create a poll. */
@Component({
  selector: 'app-polls-prompt',
  imports: [ionic, ModalHeadComponent, TranslatePipe],
  template: `
    <app-modal-head [title]="'pollsPrompt.title' | translate" />
    <div class="inner">
      <p>{{ 'pollsPrompt.text' | translate }}</p>
      <ol>
        <li>{{ 'pollsPrompt.start' | translate }} <ion-icon name="add-circle-outline" /></li>
        <li>{{ 'pollsPrompt.ask' | translate }}</li>
        <li>{{ 'pollsPrompt.send' | translate }}</li>
        <li>{{ 'pollsPrompt.see' | translate }}</li>
      </ol>
      <div class="picture" aria-hidden="true"><i></i><i></i><i></i></div>
      <ion-button expand="block" (click)="close()">{{ 'pollsPrompt.ok' | translate }}</ion-button>
    </div>
  `,
  styles: `
    .inner {
      display: grid;
      gap: var(--space-3);
      padding: var(--space-2) var(--space-4) var(--space-4);
    }
    ol {
      display: grid;
      gap: var(--space-2);
      padding-inline-start: 1.4em;
      list-style: decimal;
      font: var(--text-small);
    }
    ion-icon {
      vertical-align: -0.2em;
      font-size: 1.3em;
    }
    /* A sample of a poll. */
    .picture {
      display: grid;
      gap: 10px;
      justify-self: center;
      inline-size: 180px;
      padding: var(--space-4);
      border-radius: var(--radius-card) var(--radius-card) var(--radius-card) 4px;
      background: var(--sunk);
    }
    .picture i {
      block-size: 12px;
      border-radius: 6px;
      background: var(--first-text);
    }
    .picture i:nth-child(2) {
      inline-size: 55%;
      background: var(--line-strong);
    }
    .picture i:nth-child(3) {
      inline-size: 25%;
      background: var(--line-strong);
    }
  `,
})
export class PollsPromptComponent {
  private readonly popovers = inject(PopoverController);

  constructor() {
    inject(UserActionService).record(SEEN_POLL_PROMPT);
  }

  protected close(): void {
    void this.popovers.dismiss();
  }
}
