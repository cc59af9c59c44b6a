import { Service } from '@angular/core';
import { AppNameConfig } from '@common/environment';

@Service()
export class AppNameService {
  isBrivel(): boolean {
    return AppNameConfig.appName === 'brivel';
  }

  isVimbly(): boolean {
    return AppNameConfig.appName === 'vimbly';
  }

  getAppName(): string {
    return AppNameConfig.appName;
  }
}
