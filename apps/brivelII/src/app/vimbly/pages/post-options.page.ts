/*
 * Offers the given choices for a post as a menu and closes with the one that was tapped. It
 * carries out nothing itself: the code that opened it acts on the returned choice.
 */
import { Component, input } from '@angular/core';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { TranslatePipe } from '@ngx-translate/core';
import type { PostChoice } from '../data/post-list.service';

/**
 * The `Record` type makes the compiler demand an icon as soon as a new `PostChoice` is added.
 */
const icons: Record<PostChoice, string> = {
  open: 'open-outline',
  copy: 'copy-outline',
  delete: 'trash-outline',
};

@Component({
  selector: 'app-post-options-menu',
  imports: [ionic, TranslatePipe],
  template: `
    <ion-list>
      @for (choice of choices(); track choice) {
        <ion-item button lines="none" [detail]="false" (click)="close(choice)">
          <ion-icon
            slot="start"
            aria-hidden="true"
            [name]="icons[choice]"
            [color]="choice === 'delete' ? 'danger' : undefined"
          />
          <ion-label [color]="choice === 'delete' ? 'danger' : undefined">
            {{ 'Vimbly.builder.components.editMedia.' + choice | translate }}
          </ion-label>
        </ion-item>
      }
    </ion-list>
  `,
})
export class PostOptionsMenuComponent extends ModalScreen<PostChoice> {
  readonly choices = input.required<readonly PostChoice[]>();

  /**
   * Templates can only reach members of the class, so the constant is repeated here.
   */
  protected readonly icons = icons;
}
