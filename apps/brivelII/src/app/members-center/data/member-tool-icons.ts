import {
  calendarOutline,
  chatbubblesOutline,
  checkboxOutline,
  clipboardOutline,
  cloudUploadOutline,
  documentAttachOutline,
  downloadOutline,
  gitCompareOutline,
  keypadOutline,
  mailOpenOutline,
  mailOutline,
  megaphoneOutline,
  peopleCircleOutline,
  peopleOutline,
  personAddOutline,
  personRemoveOutline,
  refreshOutline,
  shirtOutline,
  shuffleOutline,
} from 'ionicons/icons';

/** Of the tools for members. */
export const memberToolIcons = {
  ...{ checkboxOutline, clipboardOutline, cloudUploadOutline, documentAttachOutline, downloadOutline },
  ...{ gitCompareOutline, keypadOutline, mailOpenOutline, mailOutline, megaphoneOutline },
  ...{ peopleCircleOutline, peopleOutline, personAddOutline, personRemoveOutline, refreshOutline },
  ...{ calendarOutline, chatbubblesOutline, shirtOutline, shuffleOutline },
};
