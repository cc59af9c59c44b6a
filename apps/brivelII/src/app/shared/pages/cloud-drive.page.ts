import { Component, computed, DestroyRef, inject, signal } from '@angular/core';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import type { Loadable } from '@common/loadable';
import { uploadProblem } from '@common/uploads';
import type { DriveFile } from '@common/wire/cloud-drive';
import { TranslatePipe } from '@ngx-translate/core';
import { LoadingStateComponent } from '../components/loading-state.component';
import { AttachmentPickerService } from '../data/attachments/attachment-picker.service';
import { CloudDriveService } from '../data/attachments/cloud-drive.service';
import { ModalScreen } from '../modal.service';
import { Task } from '../task';

/** Lets people choose files from their cloud drive. */
@Component({
  selector: 'app-cloud-drive',
  imports: [ionic, ModalHeadComponent, LoadingStateComponent, TranslatePipe],
  template: `
    <app-modal-head [title]="'cloudDrive.title' | translate" />
    <ion-content>
      @if (isIn()) {
        @if (files() || []; as list) {
          @if (list.length) {
            <ion-list>
              @for (file of list; track file.id) {
                <ion-item>
                  <ion-icon
                    slot="start"
                    aria-hidden="true"
                    [name]="file.type.startsWith('image') ? 'image-outline' : 'document-outline'"
                  />
                  <ion-checkbox [checked]="chosen().has(file.id)" (ionChange)="toggle(file.id)">{{
                    file.name
                  }}</ion-checkbox>
                </ion-item>
              }
            </ion-list>
          }
        }
        <app-loading-state
          [value]="files()"
          emptyTitle="cloudDrive.none"
          icon="cloud-outline"
          (retry)="connect.run()"
        />
      } @else {
        <div class="empty">
          <ion-icon name="cloud-outline" aria-hidden="true" />
          <h2>{{ 'cloudDrive.signInTitle' | translate }}</h2>
          <p>{{ 'cloudDrive.explain' | translate }}</p>
          <ion-button [disabled]="connect.running()" (click)="connect.run()">{{
            'cloudDrive.signIn' | translate
          }}</ion-button>
        </div>
      }
    </ion-content>
    @if (isIn()) {
      <ion-footer>
        <ion-toolbar>
          <ion-button expand="block" [disabled]="!chosen().size || take.running()" (click)="take.run()">
            @if (take.running()) {
              <ion-spinner />
            } @else {
              {{ 'cloudDrive.add' | translate: { count: chosen().size } }}
            }
          </ion-button>
        </ion-toolbar>
      </ion-footer>
    }
  `,
  styles: `
    .empty ion-icon {
      font-size: 72px;
      color: var(--line-strong);
    }
  `,
})
export class CloudDrivePage extends ModalScreen<File[]> {
  private readonly drive = inject(CloudDriveService);

  protected readonly isIn = signal(this.drive.isSignedIn);
  protected readonly files = signal<Loadable<DriveFile[]>>(undefined);
  protected readonly chosen = signal<ReadonlySet<string>>(new Set());
  private readonly picked = computed(() => (this.files() || []).filter(({ id }) => this.chosen().has(id)));

  protected readonly connect = new Task(async () => {
    if (!this.drive.isSignedIn) {
      this.isIn.set(await this.drive.signIn());
    }
    if (!this.isIn()) return;
    this.files.set(undefined);
    try {
      // Leave out files that can't be uploaded.
      this.files.set((await this.drive.list()).filter(({ type }) => !uploadProblem(type, -1)));
    } catch (error) {
      this.files.set(false);
      this.isIn.set(this.drive.isSignedIn);
      throw error;
    }
  });
  protected readonly take = new Task(async () => {
    try {
      await this.close(await Promise.all(this.picked().map((file) => this.drive.fetch(file))));
    } finally {
      this.isIn.set(this.drive.isSignedIn);
    }
  });

  constructor() {
    super();
    const picker = inject(AttachmentPickerService);
    picker.googleDOpen = true;
    inject(DestroyRef).onDestroy(() => (picker.googleDOpen = false));
    if (this.isIn()) {
      void this.connect.run();
    }
  }

  protected toggle(id: string): void {
    const chosen = new Set(this.chosen());
    if (!chosen.delete(id)) {
      chosen.add(id);
    }
    this.chosen.set(chosen);
  }
}
