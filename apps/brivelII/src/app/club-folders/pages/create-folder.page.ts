/*
 * Asks for the name of a folder and the teams that go with it, and closes the modal with both. The
 * two fields are signals that start from `previousInput`, so an earlier entry can be shown again.
 * The template writes to them, and `save()` hands them to whoever opened the modal, without
 * storing anything itself.
 */
import { Component, input, linkedSignal } from '@angular/core';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { TranslatePipe } from '@ngx-translate/core';
import type { NewFolder } from '../club-folders.screens';
import { TeamLocksComponent } from '../components/team-locks.component';

@Component({
  selector: 'app-create-folder',
  imports: [ionic, ModalHeadComponent, TeamLocksComponent, TranslatePipe],
  template: `
    <app-modal-head [title]="'clubFolders.createFolder' | translate" />
    <ion-content>
      <section>
        <ion-input
          autofocus
          labelPlacement="stacked"
          maxlength="120"
          [label]="'clubFolders.name' | translate"
          [value]="folderName()"
          (ionInput)="folderName.set($event.detail.value ?? '')"
          (keyup.enter)="save()"
        />
      </section>
      <section>
        <h2 class="head">{{ 'clubFolders.whoSees' | translate }}</h2>
        <app-team-locks [parentId]="parentId()" [(selectedIds)]="teamIds" />
      </section>
    </ion-content>
    <ion-footer>
      <ion-toolbar>
        <ion-button expand="block" [disabled]="!folderName().trim()" (click)="save()">
          {{ 'clubFolders.createFolder' | translate }}
        </ion-button>
      </ion-toolbar>
    </ion-footer>
  `,
})
export class CreateFolderComponent extends ModalScreen<NewFolder> {
  readonly parentId = input.required<number>();
  readonly previousInput = input<NewFolder>();

  /**
   * An editable copy: typing overwrites it, and a new `previousInput` resets it.
   */
  protected readonly folderName = linkedSignal(() => this.previousInput()?.folderName ?? '');
  protected readonly teamIds = linkedSignal(() => this.previousInput()?.contactLabelIds ?? []);

  protected async save(): Promise<void> {
    const folderName = this.folderName().trim();
    // The Enter key also gets here, and the disabled button doesn't stop it, so the name is
    // checked again. " Drills " closes the modal with "Drills", while a name of spaces leaves it
    // open.
    if (folderName) {
      await this.close({ folderName, contactLabelIds: this.teamIds() });
    }
  }
}
