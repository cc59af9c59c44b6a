import { Component } from '@angular/core';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { TranslatePipe } from '@ngx-translate/core';

/** Explains the gallery that all clubs share. Returns "yes" if the user wants to join it. */
@Component({
  selector: 'app-explain-join-gallery',
  imports: [ionic, ModalHeadComponent, TranslatePipe],
  template: `
    <app-modal-head [title]="'Vimbly.builder.components.headings.joinGallery' | translate" />
    <div class="text">
      <p>{{ 'Vimbly.builder.explainJoinGallery.p1' | translate }}</p>
      <p>
        <b>{{ 'Vimbly.builder.explainJoinGallery.whyAccounts' | translate }}</b>
      </p>
      <p>{{ 'Vimbly.builder.explainJoinGallery.p2' | translate }}</p>
      <p class="soft">{{ 'Vimbly.builder.explainJoinGallery.p3' | translate }}</p>
    </div>
    <footer class="ledge">
      <ion-button expand="block" (click)="close('yes')">
        {{ 'Vimbly.builder.explainJoinGallery.join' | translate }}
        <img src="./assets/gfx/vimbly/VimblyLogoWhite.png" alt="Vimbly" />
        {{ 'Vimbly.builder.explainJoinGallery.gallery' | translate }}
      </ion-button>
    </footer>
  `,
  styleUrl: '../posts-parts.css',
  styles: `
    .text {
      flex: 1;
      display: grid;
      align-content: start;
      gap: var(--space-3);
      padding: var(--space-2) var(--space-4) var(--space-4);
    }
    ion-button {
      flex: 1;
    }
    img {
      block-size: 22px;
      margin-inline: var(--space-2);
    }
  `,
})
export class ExplainJoinGalleryComponent extends ModalScreen<'yes'> {}
