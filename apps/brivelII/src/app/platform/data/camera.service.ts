import { inject, Injectable } from '@angular/core';
import { PlatformService } from './platform.service';

export interface Pick {
  /** What may be chosen, as for a file field: "image/*,video/*". */
  accept?: string;
  multiple?: boolean;
}

/** Pictures and files that the person takes or chooses. An empty list when they turned back. */
@Injectable({ providedIn: 'root' })
export class CameraService {
  private readonly isNative = inject(PlatformService).isNative;

  /** A phone's browser opens its camera, a desktop's its files. */
  async takePhoto(): Promise<File[]> {
    if (!this.isNative) return choose({ accept: 'image/*', capture: true });
    const { Camera } = await import('@capacitor/camera');
    try {
      const photo = await Camera.takePhoto({ quality: 90 });
      if (!photo.webPath) return [];
      const content = await (await fetch(photo.webPath)).blob();
      return [new File([content], `photo-${Date.now()}.jpg`, { type: content.type || 'image/jpeg' })];
    } catch (error) {
      // Turning back is a failure to the shell.
      console.debug('No photo taken', error);
      return [];
    }
  }

  chooseFiles({ accept = 'image/*', multiple = false }: Pick = {}): Promise<File[]> {
    return choose({ accept, multiple });
  }
}

function choose({
  accept,
  multiple = false,
  capture = false,
}: Pick & { capture?: boolean }): Promise<File[]> {
  const field = document.createElement('input');
  field.type = 'file';
  field.accept = accept ?? '';
  field.multiple = multiple;
  if (capture) field.setAttribute('capture', 'environment');
  // Some browsers forget a field that isn't on the page while the person chooses.
  field.hidden = true;
  document.body.append(field);
  return new Promise<File[]>((resolve) => {
    field.addEventListener('change', () => resolve([...(field.files ?? [])]));
    field.addEventListener('cancel', () => resolve([]));
    field.click();
  }).finally(() => field.remove());
}
