// Where browsers load the model that turns speech into text. `SPEECH_MODEL_URL` names a copy of one's own, with the same paths.

const publicHub = 'https://huggingface.co/';

export const speechModelUrl = (): string => `${(process.env.SPEECH_MODEL_URL || publicHub).replace(/\/+$/, '')}/`;

/** The public hub passes large files on to stores of its own. */
export function speechModelOrigins(): string[] {
  const { origin } = new URL(speechModelUrl());
  return speechModelUrl() === publicHub ? [origin, 'https://*.huggingface.co', 'https://*.hf.co'] : [origin];
}
