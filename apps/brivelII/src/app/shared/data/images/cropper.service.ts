import { ElementRef, inject, Service } from '@angular/core';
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

export interface CropOptions {
  /** The id of the member, chat, event or club that gets the picture. */
  id: number;
  /** The heading of the page on which the person crops the picture. */
  title: string;
  width: number;
  height: number;
  whose: ImagePurpose;
  roundCrop?: boolean;
  /** The name under which the picture is stored. Without it, the picture keeps the name of its file. */
  fileName?: string;
  orientation?: Orientation;
  /** True if there is already a picture, which the person can remove instead. */
  canRemove?: boolean;
}

/** The size and shape of the pictures of members and group chats. */
export const ROUND_PICTURE = { width: 300, height: 300, roundCrop: true };

/** Lets people choose, crop and upload a picture. */
@Service()
export class CropperService {
  private readonly alerts = inject(AlertsService);
  private readonly camera = inject(CameraService);
  private readonly modals = inject(ModalService);
  private readonly sheets = inject(SheetsService);
  private readonly toast = inject(ToastService);

  /** Does the same as `chooseAndCropPicture()`, but takes each option as an argument. */
  getImage(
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
    const usedFileName = hasFileName ? fileName : undefined;
    const crop = {
      id,
      title,
      width,
      height,
      whose,
      roundCrop,
      fileName: usedFileName,
      orientation,
      canRemove,
    };
    return this.chooseAndCropPicture(fileSelect, crop);
  }

  /**
   * Returns the result, "removeImage" if the person wants to remove the current picture, or undefined if they cancel.
   * `fileSelect` is a file input of the page. Without it, the device's own picker opens.
   */
  async chooseAndCropPicture(
    fileSelect: ChosenFiles | undefined,
    {
      id,
      title,
      width,
      height,
      whose,
      roundCrop = false,
      fileName,
      orientation,
      canRemove = false,
    }: CropOptions,
  ): Promise<CropResult | 'removeImage' | undefined> {
    const file = await this.getFile(fileSelect, title, canRemove);
    if (!file || file === 'removeImage') return file;
    if (this.refuseUnreadableFile(file)) return undefined;

    const myImage = URL.createObjectURL(file);
    try {
      const result = await this.modals.open(imageCrop, {
        whose,
        updateId: id,
        width,
        height,
        title,
        myImage,
        roundCrop,
        orientation,
        fileName: fileName || file.name,
      });
      return result && { ...result, fileName: file.name };
    } finally {
      URL.revokeObjectURL(myImage);
    }
  }

  /** Returns a file that was dropped on the page. If there is none, people can choose a file or take a photo. */
  private async getFile(
    fileSelect: ChosenFiles | undefined,
    title: string,
    canRemove: boolean,
  ): Promise<File | 'removeImage' | undefined> {
    const isInput = fileSelect instanceof ElementRef || fileSelect instanceof HTMLElement;
    if (fileSelect && !isInput) return fileSelect.files[0];

    const source = await this.askForSource(title, canRemove);
    if (source === 'take') return this.takePhoto();
    if (source === 'choose') return this.chooseFile(fileSelect);
    return source;
  }

  private async takePhoto(): Promise<File | undefined> {
    const isAllowed = await this.camera.requestPermissions(['camera']);
    if (!isAllowed) {
      await this.alerts.showMessage(undefined, 'crop.notAllowed');
      return undefined;
    }
    const [photo] = await this.camera.takePhoto();
    return photo;
  }

  /** Shows an error message and returns true if the file isn't a picture or is too large. */
  private refuseUnreadableFile({ type, size }: File): boolean {
    const isPicture = uploadKind(type) === 'image';
    const problem = isPicture ? uploadProblem(type, size) : 'type';
    if (!problem) return false;

    const message = problem === 'type' ? 'crop.unreadable' : uploadProblemKey(problem, type);
    void this.toast.presentToastWithOptions(message);
    return true;
  }

  /** Asks whether to choose, take or remove a picture. If only choosing is possible, it doesn't ask. */
  private async askForSource(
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

  private async chooseFile(
    fileSelect: HTMLInputElement | ElementRef<HTMLInputElement> | undefined,
  ): Promise<File | undefined> {
    const input = fileSelect instanceof ElementRef ? fileSelect.nativeElement : fileSelect;
    const [file] = await (input ? this.camera.chooseFilesIn(input) : this.camera.chooseFiles());
    return file;
  }
}
