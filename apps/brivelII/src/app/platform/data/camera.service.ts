import { inject, Injectable } from '@angular/core';
import { Observable } from 'rxjs';
import { PlatformService } from './platform.service';

export interface FilePickerOptions {
  /** The allowed file types, written as for a file input: "image/*,video/*". */
  accept?: string;
  multiple?: boolean;
}

/** Lets the person take photos or choose files. Returns an empty list if they cancel. */
@Injectable({ providedIn: 'root' })
export class CameraService {
  private readonly isNative = inject(PlatformService).isNative;

  /** Opens the camera on a phone. A desktop browser lets the person choose a file instead. */
  async takePhoto(): Promise<File[]> {
    if (!this.isNative) return openFilePicker({ accept: 'image/*', capture: true });
    const { Camera } = await import('@capacitor/camera');
    try {
      return await loadPhoto(await Camera.takePhoto({ quality: 90 }));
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
    const isGranted = (states: Record<'camera' | 'photos', string>) =>
      permissions.every((name) => states[name] === 'granted');
    try {
      return (
        isGranted(await Camera.checkPermissions()) ||
        isGranted(await Camera.requestPermissions({ permissions }))
      );
    } catch (error) {
      console.error('No right to take photos', error);
      return false;
    }
  }

  /** Emits a photo that was taken while Android had closed the app to free memory. */
  readonly restoredPhotos = new Observable<File[]>((photos) => {
    if (!this.isNative) return undefined;
    const listening = import('@capacitor/app').then(({ App }) =>
      App.addListener('appRestoredResult', async ({ pluginId, data }) => {
        if (pluginId === 'Camera') {
          photos.next(await loadPhoto(data));
        }
      }),
    );
    return () => void listening.then((handle) => handle.remove());
  });

  chooseFiles({ accept = 'image/*', multiple = false }: FilePickerOptions = {}): Promise<File[]> {
    return openFilePicker({ accept, multiple });
  }
}

async function loadPhoto({ webPath }: { webPath?: string } = {}): Promise<File[]> {
  if (!webPath) return [];
  const content = await (await fetch(webPath)).blob();
  return [new File([content], `photo-${Date.now()}.jpg`, { type: content.type || 'image/jpeg' })];
}

function openFilePicker({
  accept,
  multiple = false,
  capture = false,
}: FilePickerOptions & { capture?: boolean }): Promise<File[]> {
  const field = document.createElement('input');
  field.type = 'file';
  field.accept = accept ?? '';
  field.multiple = multiple;
  if (capture) {
    field.setAttribute('capture', 'environment');
  }
  // Some browsers lose the file input while the person chooses, unless it is part of the page.
  field.hidden = true;
  document.body.append(field);
  return new Promise<File[]>((resolve) => {
    field.addEventListener('change', () => resolve([...(field.files ?? [])]));
    field.addEventListener('cancel', () => resolve([]));
    field.click();
  }).finally(() => field.remove());
}
