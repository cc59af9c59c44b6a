import { ElementRef, inject, Injectable } from '@angular/core';
import { AlertsService } from '@app/platform/data/alerts.service';
import { CameraService } from '@app/platform/data/camera.service';
import { SheetsService } from '@app/platform/data/sheets.service';
import { ToastService } from '@app/platform/data/toast.service';
import { uploadKind, uploadProblem, uploadProblemKey } from '@common/uploads';
import { ModalService } from '../../modal.service';
import { imageCrop } from '../../shared.screens';
import type { CropResult, ImagePurpose, Orientation } from './crop-delivery.service';

/** A file input of the page, or files that were dropped on it. */
export type ChosenFiles = HTMLInputElement | ElementRef<HTMLInputElement> | { files: ArrayLike<File> };

/** Lets people choose, crop and upload a picture. */
@Injectable({ providedIn: 'root' })
export class CropperService {
  private readonly alerts = inject(AlertsService);
  private readonly camera = inject(CameraService);
  private readonly modals = inject(ModalService);
  private readonly sheets = inject(SheetsService);
  private readonly toast = inject(ToastService);

  /**
   * Returns the result, "removeImage" if the person wants to remove the current picture, or undefined if they cancel.
   * `fileSelect` is a file input of the page. Without it, the device's own picker opens.
   */
  async getImage(
    fileSelect: ChosenFiles | undefined,
    id: number,
    title: string,
    width: number,
    height: number,
    whose: ImagePurpose,
    roundCrop = false,
    hasFileName = false,
    fileName?: string,
    orientation?: Orientation,
    _appName?: string,
    canRemove = false,
  ): Promise<CropResult | 'removeImage' | undefined> {
    const isDropped =
      !!fileSelect && !(fileSelect instanceof ElementRef) && !(fileSelect instanceof HTMLElement);
    const choice = isDropped ? 'dropped' : await this.ask(title, canRemove);
    if (!choice || choice === 'removeImage') return choice;
    if (choice === 'take' && !(await this.camera.requestPermissions(['camera']))) {
      await this.alerts.showMessage(undefined, 'crop.notAllowed');
      return undefined;
    }

    const file = isDropped
      ? fileSelect.files[0]
      : choice === 'take'
        ? (await this.camera.takePhoto())[0]
        : await this.choose(fileSelect);
    if (!file) return undefined;

    const fault = uploadKind(file.type) === 'image' ? uploadProblem(file.type, file.size) : 'type';
    if (fault) {
      const why = fault === 'type' ? 'crop.unreadable' : uploadProblemKey(fault, file.type);
      void this.toast.presentToastWithOptions(why);
      return undefined;
    }

    const myImage = URL.createObjectURL(file);
    try {
      const result = await this.modals.open(
        imageCrop,
        {
          whose,
          updateId: id,
          width,
          height,
          title,
          myImage,
          roundCrop,
          orientation,
          fileName: (hasFileName && fileName) || file.name,
        },
        { cssClass: 'image-crop-modal' },
      );
      return result && { ...result, fileName: file.name };
    } finally {
      URL.revokeObjectURL(myImage);
    }
  }

  /** Asks whether to choose, take or remove a picture. If only choosing is possible, it doesn't ask. */
  private async ask(
    title: string,
    canRemove: boolean,
  ): Promise<'choose' | 'take' | 'removeImage' | undefined> {
    const hasCamera = matchMedia('(pointer: coarse)').matches;
    if (!canRemove && !hasCamera) return 'choose';
    return this.sheets.ask(title, {
      choose: 'crop.choose',
      take: hasCamera ? 'crop.take' : undefined,
      removeImage: canRemove ? { text: 'crop.remove', role: 'destructive' } : undefined,
    });
  }

  private async choose(
    fileSelect: HTMLInputElement | ElementRef<HTMLInputElement> | undefined,
  ): Promise<File | undefined> {
    const field = fileSelect instanceof ElementRef ? fileSelect.nativeElement : fileSelect;
    if (!field) return (await this.camera.chooseFiles())[0];

    // Otherwise the input wouldn't notice if people choose the same file again.
    field.value = '';
    const chosen = new Promise<File | undefined>((resolve) => {
      field.addEventListener('change', () => resolve(field.files?.[0]), { once: true });
      field.addEventListener('cancel', () => resolve(undefined), { once: true });
    });
    field.click();
    return chosen;
  }
}
