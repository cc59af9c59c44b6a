/*
 * Shows one on/off row whose state belongs to the parent: the toggle reads the two-way model and
 * writes each change back to it. If there is an explanation, an info button at the end of the row
 * passes the tap and both texts to the shared info service.
 */
import { Component, inject, input, model } from '@angular/core';
import { MoreInfoService } from '@app/shared/data/more-info.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { TranslatePipe } from '@ngx-translate/core';

/** A switch in a list, with an optional explanation. */
@Component({
  selector: 'app-site-switch',
  imports: [ionic, TranslatePipe],
  template: `
    <ion-item>
      <ion-toggle [checked]="isOn()" (ionChange)="isOn.set($event.detail.checked)">{{
        label() | translate
      }}</ion-toggle>
      @if (explanation()) {
        <ion-button
          slot="end"
          fill="clear"
          [attr.aria-label]="explanation() | translate"
          (click)="showExplanation($event)"
        >
          <ion-icon slot="icon-only" name="information-circle-outline" />
        </ion-button>
      }
    </ion-item>
  `,
  styles: `
    :host {
      display: block;
    }
  `,
})
export class SiteSwitchComponent {
  private readonly moreInfo = inject(MoreInfoService);

  /** The translation key of the switch's name. */
  readonly label = input.required<string>();
  /**
   * Also a translation key. The empty default is falsy, so the template leaves out the info
   * button.
   */
  readonly explanation = input('');
  readonly isOn = model(false);

  protected showExplanation(tap: Event): void {
    // The keys are passed on untranslated.
    void this.moreInfo.moreInfo(tap, { heading: this.label(), message: this.explanation() });
  }
}
