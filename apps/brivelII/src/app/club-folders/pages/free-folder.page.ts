/*
 * Looks up a free folder by its code, shows its picture and texts, and opens it on request. The
 * opening activates the club's documents first, then closes the modal and goes to the folder. The
 * close button skips all this and leaves the documents as they are.
 */
import { Component, computed, inject, input } from '@angular/core';
import { ClubFolderService } from '@app/shared/data/club-folder.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { Task } from '@app/shared/task';
import type { ClubRecord } from '@common/wire/session';
import { NavController } from '@ionic/angular/nav-controller';
import { TranslatePipe } from '@ngx-translate/core';
import { DocumentsSwitchService } from '../data/documents-switch.service';

/** Welcomes a club that has signed up for a free folder with drills, with a link to this folder. */
@Component({
  selector: 'app-free-folder-modal',
  imports: [ionic, TranslatePipe],
  template: `
    <ion-content>
      @if (pack(); as pack) {
        <article class="empty">
          <img [src]="pack.imageSrc" alt="" />
          <span class="chip paid">{{ 'clubFolders.pack.ready' | translate }}</span>
          <h2>{{ pack.boastText | translate }}</h2>
          <p>{{ pack.masterClassText | translate }}</p>
          <ion-button [disabled]="openFolder.running()" (click)="openFolder.run()">
            {{ 'clubFolders.pack.open' | translate }}
          </ion-button>
        </article>
      }
      <ion-button class="out" fill="clear" [attr.aria-label]="'Close' | translate" (click)="close()">
        <ion-icon slot="icon-only" name="close" />
      </ion-button>
    </ion-content>
  `,
  styles: `
    article {
      min-block-size: 100%;
      align-content: center;
    }
    img {
      inline-size: min(100%, 320px);
      border-radius: var(--radius-card);
    }
    article > ion-button {
      margin-block-start: var(--space-4);
    }
    .out {
      position: absolute;
      inset: calc(var(--ion-safe-area-top, 0px) + var(--space-2)) var(--space-2) auto auto;
      margin: 0;
    }
  `,
})
export class FreeFolderModalComponent extends ModalScreen<void> {
  private readonly documents = inject(DocumentsSwitchService);
  private readonly folders = inject(ClubFolderService);
  private readonly navigation = inject(NavController);

  readonly freeFolderCode = input.required<string>();
  readonly currentClub = input.required<ClubRecord>();

  /**
   * If there is no folder information for the code, the template leaves out the whole article, and
   * only the close button remains.
   */
  protected readonly pack = computed(() => this.folders.getFreeFolderInfo(this.freeFolderCode()));

  protected readonly openFolder = new Task(async () => {
    // The button that runs this task exists only while `pack` has a value. The id is read before
    // the first wait, so it belongs to the folder on display when the person tapped.
    const { sessionFolderId } = this.pack() ?? {};
    const isActivated = await this.documents.activateDocuments(this.currentClub());
    // Without activation the modal stays open and no page opens.
    if (!isActivated) return;

    await this.close();
    // The id becomes the last part of the path: 57 opens "/app/club/documents/57".
    await this.navigation.navigateForward(`/app/club/documents/${sessionFolderId}`);
  });
}
