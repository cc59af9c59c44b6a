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
      @if (isSignedIn()) {
        @if (driveFiles() || []; as list) {
          @if (list.length) {
            <ion-list>
              @for (file of list; track file.id) {
                <ion-item>
                  <ion-icon
                    slot="start"
                    aria-hidden="true"
                    [name]="file.type.startsWith('image') ? 'image-outline' : 'document-outline'"
                  />
                  <ion-checkbox
                    [checked]="selectedFileIds().has(file.id)"
                    (ionChange)="toggleFile(file.id)"
                    >{{ file.name }}</ion-checkbox
                  >
                </ion-item>
              }
            </ion-list>
          }
        }
        <app-loading-state
          [value]="driveFiles()"
          emptyTitle="cloudDrive.none"
          icon="cloud-outline"
          (retry)="loadFiles.run()"
        />
      } @else {
        <div class="empty">
          <ion-icon name="cloud-outline" aria-hidden="true" />
          <h2>{{ 'cloudDrive.signInTitle' | translate }}</h2>
          <p>{{ 'cloudDrive.explain' | translate }}</p>
          <ion-button [disabled]="loadFiles.running()" (click)="loadFiles.run()">{{
            'cloudDrive.signIn' | translate
          }}</ion-button>
        </div>
      }
    </ion-content>
    @if (isSignedIn()) {
      <ion-footer>
        <ion-toolbar>
          <ion-button
            expand="block"
            [disabled]="!selectedFileIds().size || downloadSelectedFiles.running()"
            (click)="downloadSelectedFiles.run()"
          >
            @if (downloadSelectedFiles.running()) {
              <ion-spinner />
            } @else {
              {{ 'cloudDrive.add' | translate: { count: selectedFileIds().size } }}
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

  protected readonly isSignedIn = signal(this.drive.isSignedIn);
  protected readonly driveFiles = signal<Loadable<DriveFile[]>>(undefined);
  protected readonly selectedFileIds = signal<ReadonlySet<string>>(new Set());
  private readonly selectedFiles = computed(() =>
    (this.driveFiles() || []).filter(({ id }) => this.selectedFileIds().has(id)),
  );

  protected readonly loadFiles = new Task(async () => {
    if (!this.drive.isSignedIn) {
      const isSignedIn = await this.drive.signIn();
      this.isSignedIn.set(isSignedIn);
    }
    if (!this.isSignedIn()) return;

    this.driveFiles.set(undefined);
    try {
      const files = await this.drive.loadFileList();
      const uploadableFiles = files.filter(({ type }) => !uploadProblem(type, -1));
      this.driveFiles.set(uploadableFiles);
    } catch (error) {
      this.driveFiles.set(false);
      this.isSignedIn.set(this.drive.isSignedIn);
      throw error;
    }
  });
  protected readonly downloadSelectedFiles = new Task(async () => {
    try {
      const downloads = this.selectedFiles().map((file) => this.drive.downloadFile(file));
      const files = await Promise.all(downloads);
      await this.close(files);
    } finally {
      this.isSignedIn.set(this.drive.isSignedIn);
    }
  });

  constructor() {
    super();
    const picker = inject(AttachmentPickerService);
    picker.googleDOpen = true;
    inject(DestroyRef).onDestroy(() => (picker.googleDOpen = false));
    if (this.isSignedIn()) {
      void this.loadFiles.run();
    }
  }

  protected toggleFile(fileId: string): void {
    const selectedIds = new Set(this.selectedFileIds());
    if (selectedIds.has(fileId)) {
      selectedIds.delete(fileId);
    } else {
      selectedIds.add(fileId);
    }
    this.selectedFileIds.set(selectedIds);
  }
}
