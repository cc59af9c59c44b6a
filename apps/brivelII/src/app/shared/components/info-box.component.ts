/*
 * Shows a translated heading with a close button, and below it a translated message rendered as
 * HTML. The component doesn't open itself; it only asks Ionic's popover controller to dismiss it.
 */
import { Component, inject, input } from '@angular/core';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { PopoverController } from '@ionic/angular/popover-controller';
import { TranslatePipe } from '@ngx-translate/core';
import { SafePipe } from '../pipes/safe.pipe';

/** A popover with a short explanation. Open it with `MoreInfoService`. */
@Component({
  selector: 'app-info-box',
  imports: [ionic, SafePipe, TranslatePipe],
  template: `
    <header>
      <h2>{{ heading() | translate }}</h2>
      <ion-button fill="clear" [attr.aria-label]="'Close' | translate" (click)="closeInfoBox()">
        <ion-icon slot="icon-only" name="close" />
      </ion-button>
    </header>
    <div [innerHTML]="message() | translate | safe: 'html'"></div>
  `,
  styles: `
    :host {
      display: block;
      padding: var(--space-2) var(--space-4) var(--space-4);
      font: var(--text-small);
    }
    header {
      display: flex;
      align-items: center;
      margin-inline-end: calc(-1 * var(--space-2));
    }
    h2 {
      flex: 1;
      padding-block: var(--space-1);
      font: var(--kit-title);
    }
  `,
})
export class InfoBoxComponent {
  private readonly popovers = inject(PopoverController);

  /**
   * Both texts pass through `translate`, which returns its input if there is no translation, so
   * callers can give a key or finished text. The defaults appear if the caller sets nothing.
   */
  readonly heading = input('Brivel Heading');
  /** The explanation, which may contain HTML. */
  readonly message = input('Loading...');

  protected async closeInfoBox(): Promise<void> {
    // Without an id, the controller dismisses the topmost popover, which is this one while its
    // button can be clicked. No data is passed, so the opener gets no result.
    await this.popovers.dismiss();
  }
}
