/** The selected part of a video: times in seconds, the area in pixels. */
export interface VideoCut {
  start: number;
  end: number;
  left: number;
  top: number;
  width: number;
  height: number;
}

/** Cuts and crops a video on the device. The library for this is only loaded when it is needed. */
export async function cutVideo(
  file: File,
  cut: VideoCut,
  onProgress: (share: number) => void,
): Promise<File> {
  const { ALL_FORMATS, BlobSource, BufferTarget, Conversion, Input, Mp4OutputFormat, Output } =
    await import('mediabunny');
  const target = new BufferTarget();
  const { start, end, ...crop } = cut;
  const conversion = await Conversion.init({
    input: new Input({ source: new BlobSource(file), formats: ALL_FORMATS }),
    output: new Output({ format: new Mp4OutputFormat(), target }),
    trim: { start, end },
    video: { crop },
  });
  conversion.onProgress = onProgress;
  await conversion.execute();
  if (!target.buffer) throw new Error('Nothing was written');

  const name = file.name.replace(/\.[^.]*$/, '');
  return new File([target.buffer], `${name}.mp4`, { type: 'video/mp4' });
}
