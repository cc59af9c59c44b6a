import { inject, Service } from '@angular/core';
import { Observable } from 'rxjs';
import { AlertsService } from './alerts.service';
import { PlatformService } from './platform.service';
import { isCancellation } from './user-facing-error';

export interface FilePickerOptions {
  /** The allowed file types, written as for a file input: "image/*,video/*". */
  accept?: string;
  multiple?: boolean;
}

/** Lets the person take photos or choose files. Returns an empty list if they cancel. */
@Service()
export class CameraService {
  private readonly alerts = inject(AlertsService);
  private readonly isNative = inject(PlatformService).isNative;

  /** Opens the camera on a phone. A desktop browser lets the person choose a file instead. */
  async takePhoto(): Promise<File[]> {
    if (!this.isNative) return this.chooseFilesInNewField({ accept: 'image/*', opensCamera: true });
    const { Camera } = await import('@capacitor/camera');
    try {
      const photo = await Camera.takePhoto({ quality: 90 });
      return await loadPhoto(photo);
    } catch (error) {
      // The plugin also throws an error if the person cancels.
      console.debug('No photo taken', error);
      return [];
    }
  }

  /** Asks for missing permissions. Returns false if the person refuses one. */
  async requestPermissions(permissions: ('camera' | 'photos')[] = ['camera', 'photos']): Promise<boolean> {
    if (!this.isNative) return true;

    const { Camera } = await import('@capacitor/camera');
    const areAllGranted = (states: Record<'camera' | 'photos', string>) =>
      permissions.every((permission) => states[permission] === 'granted');
    try {
      const currentStates = await Camera.checkPermissions();
      if (areAllGranted(currentStates)) return true;

      const newStates = await Camera.requestPermissions({ permissions });
      return areAllGranted(newStates);
    } catch (error) {
      console.error('No right to take photos', error);
      return false;
    }
  }

  /** Emits a photo that was taken while Android had closed the app to free memory. */
  readonly restoredPhotos = new Observable<File[]>((photos) => {
    if (!this.isNative) return undefined;
    const addListener = async () => {
      const { App } = await import('@capacitor/app');
      return App.addListener('appRestoredResult', async ({ pluginId, data }) => {
        if (pluginId === 'Camera') {
          photos.next(await loadPhoto(data));
        }
      });
    };
    const listener = addListener();
    return () => {
      void listener.then((handle) => handle.remove());
    };
  });

  chooseFiles({ accept = 'image/*', multiple = false }: FilePickerOptions = {}): Promise<File[]> {
    return this.chooseFilesInNewField({ accept, multiple });
  }

  private async chooseFilesInNewField({
    accept = '',
    multiple = false,
    opensCamera = false,
  }: FilePickerOptions & { opensCamera?: boolean }): Promise<File[]> {
    const field = document.createElement('input');
    field.type = 'file';
    field.accept = accept;
    field.multiple = multiple;
    if (opensCamera) {
      field.setAttribute('capture', 'environment');
    }
    // Some browsers lose the file input while the person chooses, unless it is part of the page.
    field.hidden = true;
    document.body.append(field);
    try {
      return await this.chooseFilesIn(field);
    } finally {
      field.remove();
    }
  }

  /** Lets the person choose files for a file input of the page, which also emits its event `change`. */
  async chooseFilesIn(field: HTMLInputElement): Promise<File[]> {
    // Otherwise the input wouldn't notice if the person chooses the same file again.
    field.value = '';
    const chosenFiles = new Promise<File[]>((resolve) => {
      field.addEventListener('change', () => resolve([...(field.files ?? [])]), { once: true });
      field.addEventListener('cancel', () => resolve([]), { once: true });
    });
    const openPicker = async () => openFilePicker(field);
    try {
      await this.alerts.runInTap('platform.chooseFile', undefined, 'platform.chooseFileNow', openPicker);
    } catch (error) {
      if (isCancellation(error)) return [];

      throw error;
    }
    return chosenFiles;
  }
}

/** Reads a photo of the camera plugin. Returns an empty list if the plugin has no photo. */
async function loadPhoto({ webPath }: { webPath?: string } = {}): Promise<File[]> {
  if (!webPath) return [];

  const response = await fetch(webPath);
  const content = await response.blob();
  const type = content.type || 'image/jpeg';
  return [new File([content], `photo-${Date.now()}.jpg`, { type })];
}

function openFilePicker(field: HTMLInputElement): void {
  // In Safari, `click()` only works during the tap, but `showPicker()` also works for some seconds afterwards.
  if ('showPicker' in field) {
    field.showPicker();
  } else {
    (field as HTMLInputElement).click();
  }
}
