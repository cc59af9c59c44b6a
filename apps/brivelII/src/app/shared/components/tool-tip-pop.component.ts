import { Component, inject, input } from '@angular/core';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { PopoverController } from '@ionic/angular/popover-controller';
import { TranslatePipe } from '@ngx-translate/core';

/** A popover that introduces a new feature in a few words. Open it with `ToolTipService`. */
@Component({
  selector: 'app-tool-tip-pop',
  imports: [ionic, TranslatePipe],
  template: `
    <p>
      <strong>{{ 'shared.toolTips.' + name() + '.headline' | translate }}</strong>
      {{ 'shared.toolTips.' + name() + '.text' | translate }}
    </p>
    <ion-button fill="clear" [attr.aria-label]="'Close' | translate" (click)="close()">
      <ion-icon slot="icon-only" name="close" />
    </ion-button>
  `,
  styles: `
    :host {
      display: flex;
      align-items: start;
      gap: var(--space-2);
      padding: var(--space-2) var(--space-2) var(--space-4) var(--space-4);
      font: var(--text-small);
    }
    p {
      padding-block-start: var(--space-2);
    }
    strong {
      display: block;
      font: var(--kit-title);
    }
  `,
})
export class ToolTipPopComponent {
  private readonly popovers = inject(PopoverController);

  readonly name = input.required<string>();

  protected async close(): Promise<void> {
    await this.popovers.dismiss();
  }
}
