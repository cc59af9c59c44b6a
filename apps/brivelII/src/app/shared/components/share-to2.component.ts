import { Component, computed, inject, Injector, input } from '@angular/core';
import { actionOf, AREA_SLOTS } from '@app/area-slots';
import { FilesService } from '@app/platform/data/files.service';
import { PlatformService } from '@app/platform/data/platform.service';
import { ShareService } from '@app/platform/data/share.service';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { TranslatePipe } from '@ngx-translate/core';
import { ModalScreen } from '../modal.service';

/**
 * Lets people share a picture in a chat, on the newsfeed or with another app. For the newsfeed, the modal only returns
 * "newsfeed", and its caller posts the picture.
 */
@Component({
  selector: 'app-share-to2',
  imports: [ionic, ModalHeadComponent, TranslatePipe],
  templateUrl: './share-to2.component.html',
  styleUrl: './share-to2.component.css',
})
export class ShareTo2Component extends ModalScreen<'newsfeed'> {
  private readonly files = inject(FilesService);
  private readonly injector = inject(Injector);
  private readonly sharing = inject(ShareService);
  private readonly slots = inject(AREA_SLOTS);

  readonly dataUrl = input.required<string>();
  readonly fileName = input.required<string>();
  readonly canPostOnNewsfeed = input(false);

  protected readonly isNative = inject(PlatformService).isNative;
  protected readonly shareToNewsfeed = actionOf(this.slots, 'shareToNewsfeed');
  protected readonly shareToChat = actionOf(this.slots, 'shareToChat');
  private readonly pictureFile = computed(() => dataUrlToFile(this.dataUrl(), `${this.fileName()}.png`));
  protected readonly canShareFile = computed(
    () => this.isNative || !!navigator.canShare?.({ files: [this.pictureFile()] }),
  );

  protected go(target: 'newsfeed'): void {
    void this.close(target);
  }

  /** Opens the list of chats on top of this modal. */
  protected async chooseChat(): Promise<void> {
    const picture = { dataUrl: this.dataUrl(), fileName: this.fileName() };
    const isShared = await this.shareToChat?.(this.injector, picture);
    if (isShared) {
      await this.close();
    }
  }

  protected async shareWithOtherApp(): Promise<void> {
    if (this.isNative) {
      await this.openShareSheet();
    } else {
      await this.sharing.shareFile(this.pictureFile());
    }
  }

  /** On a phone, `save` opens the share sheet, where people can save the picture or choose another app. */
  private async openShareSheet(): Promise<void> {
    await this.files.save(this.pictureFile().name, this.pictureFile());
  }

  protected async downloadPicture(): Promise<void> {
    await this.files.save(this.pictureFile().name, this.pictureFile());
  }
}

function dataUrlToFile(dataUrl: string, fileName: string): File {
  const [header = '', base64 = ''] = dataUrl.split(',');
  const bytes = Uint8Array.from(atob(base64), (character) => character.charCodeAt(0));
  const [, mimeType = 'image/png'] = /data:([^;]+)/.exec(header) ?? [];
  return new File([bytes], fileName, { type: mimeType });
}
