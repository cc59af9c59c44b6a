/*
 * Shows a translated heading and text inside a popover that another component opens. The click
 * listener is on the host element, so its padding reacts to a tap as well as the text.
 */
import { Component, inject, input } from '@angular/core';
import { SafePipe } from '@app/shared/pipes/safe.pipe';
import { PopoverController } from '@ionic/angular/popover-controller';
import { TranslatePipe } from '@ngx-translate/core';

/** Explains a type of fundraising in a popover. A tap anywhere closes it. */
@Component({
  selector: 'app-fundraising-info-box',
  imports: [SafePipe, TranslatePipe],
  template: `
    <h2>{{ heading() | translate }}</h2>
    <div [innerHTML]="message() | translate | safe: 'html'"></div>
  `,
  styles: `
    :host {
      display: grid;
      gap: var(--space-2);
      padding: var(--space-4);
      font: var(--text-small);
    }
    h2 {
      font: var(--kit-title);
    }
  `,
  host: { '(click)': 'closeInfoBox()' },
})
export class FundraisingInfoBoxComponent {
  private readonly popovers = inject(PopoverController);

  /**
   * Goes through the translate pipe, as the message does, so callers pass translation keys.
   */
  readonly heading = input('Brivel Heading');
  /** The text, which can contain HTML. */
  readonly message = input('Loading...');

  /**
   * Dismisses through the controller, so the component needs no reference to its own popover.
   */
  protected async closeInfoBox(): Promise<void> {
    await this.popovers.dismiss();
  }
}
