/** Records a video from a camera or a canvas. */
export class VideoRecorder {
  private readonly recorder: MediaRecorder;
  private readonly file: Promise<File>;

  /** Starts to record. Returns undefined if the device can't. */
  static start(stream: MediaStream, name: string): VideoRecorder | undefined {
    return typeof MediaRecorder === 'undefined' ? undefined : new VideoRecorder(stream, name);
  }

  private constructor(stream: MediaStream, name: string) {
    // With plain "video/mp4", some browsers choose another codec, and the file stays empty on a busy device.
    const kinds = ['video/mp4;codecs=avc1', 'video/webm', 'video/mp4'];
    const mimeType = kinds.find((kind) => MediaRecorder.isTypeSupported(kind));
    const recorder = (this.recorder = new MediaRecorder(stream, { mimeType }));
    const parts: Blob[] = [];
    recorder.addEventListener('dataavailable', ({ data }) => parts.push(data));
    this.file = new Promise<File>((resolve) =>
      recorder.addEventListener('stop', () => {
        const [type = 'video/mp4'] = recorder.mimeType.split(';');
        resolve(new File(parts, `${name}.${type.split('/')[1]}`, { type }));
      }),
    );
    recorder.start();
  }

  async stop(): Promise<File> {
    if (this.recorder.state === 'recording') {
      this.recorder.stop();
    }
    return this.file;
  }
}
