/*
 * Shows an information button and, on a click, opens a popover with the heading and message that
 * belong to the `about` key. Both texts go through `getText`, so a new subject needs only its two
 * translations.
 */
import { Component, inject, input } from '@angular/core';
import { LanguageService } from '@app/platform/data/language.service';
import { MoreInfoService } from '@app/shared/data/more-info.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { TranslatePipe } from '@ngx-translate/core';

/** A button that explains the field beside it. The texts are `productEditor.explain.<about>.heading` and `.message`. */
@Component({
  selector: 'app-explain',
  imports: [ionic, TranslatePipe],
  template: `
    <ion-button
      fill="clear"
      [attr.aria-label]="'productEditor.moreAbout' | translate: { name }"
      (click)="openExplanation($event)"
    >
      <ion-icon slot="icon-only" name="information-circle-outline" />
    </ion-button>
  `,
})
export class ExplainComponent {
  private readonly moreInfo = inject(MoreInfoService);
  private readonly language = inject(LanguageService);

  readonly about = input.required<string>();

  /**
   * The template's shorthand `{ name }` reads this getter, so the button's label names the same
   * heading as the popover.
   */
  protected get name(): string {
    return this.getText('heading');
  }

  protected async openExplanation(event: Event): Promise<void> {
    // Without this, the click would also reach the elements around the button and could trigger
    // their own handlers.
    event.stopPropagation();
    await this.moreInfo.moreInfo(event, {
      heading: this.getText('heading'),
      message: `<p>${this.getText('message')}</p>`,
      cssClass: 'more-info-contact-popover',
    });
  }

  private getText(part: 'heading' | 'message'): string {
    return this.language.text(`productEditor.explain.${this.about()}.${part}`);
  }
}
