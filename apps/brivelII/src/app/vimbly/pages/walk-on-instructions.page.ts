/*
 * Shows a short list of tips in a modal and starts the motion measurement when the user taps the
 * button. The caller passes in the motion object, the tap starts it, and the modal then closes
 * without a result. The caller keeps that object and goes on using it afterwards.
 */
import { Component, input } from '@angular/core';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { TranslatePipe } from '@ngx-translate/core';
import type { Motion } from '../data/motion';

/** Tips for filming a walk-on video. */
@Component({
  selector: 'app-vimbly-walk-on-inst',
  imports: [ionic, ModalHeadComponent, TranslatePipe],
  template: `
    <app-modal-head [title]="'walkOn.composing' | translate" />
    <ul>
      @for (step of steps; track step.icon) {
        <li>
          <ion-icon aria-hidden="true" [name]="step.icon" />
          {{ 'walkOn.steps.' + step.text | translate }}
        </li>
      }
    </ul>
    <ion-button expand="block" (click)="startFilming()">{{ 'walkOn.start' | translate }}</ion-button>
  `,
  styles: `
    :host {
      display: block;
      padding: 0 var(--space-4) var(--space-4);
    }
    app-modal-head {
      margin-inline: calc(-1 * var(--space-4));
    }
    ul {
      display: grid;
      gap: var(--space-4);
      padding-block: var(--space-3) var(--space-5);
    }
    li {
      display: flex;
      align-items: center;
      gap: var(--space-4);
    }
    ion-icon {
      color: var(--first-text);
      font-size: 32px;
    }
  `,
})
export class WalkOnInstructionsComponent extends ModalScreen<void> {
  /**
   * Belongs to the caller, so closing the tips doesn't stop the measurement.
   */
  readonly motion = input.required<Motion>();

  /**
   * The text is the last part of a translation key, so 'hold' becomes 'walkOn.steps.hold'. The
   * template tracks the items by icon, so each icon may occur once.
   */
  protected readonly steps = [
    { icon: 'phone-portrait-outline', text: 'hold' },
    { icon: 'body-outline', text: 'whole' },
    { icon: 'contrast-outline', text: 'wall' },
    { icon: 'timer-outline', text: 'time' },
  ];

  protected async startFilming(): Promise<void> {
    // An iPhone asks for permission to measure its motion, but only during a tap.
    void this.motion().start();
    // Closes without waiting for the measurement to start.
    await this.close();
  }
}
