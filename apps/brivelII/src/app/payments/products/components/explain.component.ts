import { Component, inject, input } from '@angular/core';
import { LanguageService } from '@app/platform/data/language.service';
import { MoreInfoService } from '@app/shared/data/more-info.service';
import { IonButton } from '@ionic/angular/ion-button';
import { IonIcon } from '@ionic/angular/ion-icon';
import { TranslatePipe } from '@ngx-translate/core';
import { addIcons } from 'ionicons';
import { informationCircleOutline } from 'ionicons/icons';

/** Explains a field beside it: `productEditor.explain.<about>` has a heading and a message. */
@Component({
  selector: 'app-explain',
  imports: [IonButton, IonIcon, TranslatePipe],
  template: `
    <ion-button
      fill="clear"
      [attr.aria-label]="'productEditor.moreAbout' | translate: { name }"
      (click)="show($event)"
    >
      <ion-icon slot="icon-only" name="information-circle-outline" />
    </ion-button>
  `,
})
export class ExplainComponent {
  private readonly info = inject(MoreInfoService);
  private readonly language = inject(LanguageService);

  readonly about = input.required<string>();

  protected get name(): string {
    return this.text('heading');
  }

  constructor() {
    addIcons({ informationCircleOutline });
  }

  protected async show(event: Event): Promise<void> {
    event.stopPropagation();
    await this.info.moreInfo(event, {
      heading: this.text('heading'),
      message: `<p>${this.text('message')}</p>`,
      cssClass: 'more-info-contact-popover',
    });
  }

  private text(part: 'heading' | 'message'): string {
    return this.language.text(`productEditor.explain.${this.about()}.${part}`);
  }
}
