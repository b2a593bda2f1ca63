// Speaks a short text with the voice of a character: through the installation's own key for the speech service, else through the maker's.
import { limitRequests } from '../../../admin/server/attempts.ts';
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { type CloudAnswer, callCloud, fetchWithRetry, isKnownToCloud } from '../../../frame/server/cloud.ts';
import { refuseInDemo } from '../../../frame/server/demo.ts';
import { badRequest, forbidden, Refusal } from '../../../frame/server/refusal.ts';
import type { Route } from '../../../frame/server/routes.ts';
import { speechModelUrl } from '../../../frame/server/speech-model.ts';
import { cloudVoices } from '../../common/characters.ts';

/**
 * The voice goes into the XML below unescaped, which holds only as long as it must be one of these
 * names.
 */
const allowedVoices = new Set(Object.values(cloudVoices));
const longestText = 1000;
/** An answer of the assistant has a handful, and the installation pays for each. */
const mostTexts = 200;

export const speechRoutes: Route[] = [
  { method: 'GET', path: '/api/ai/speech-model', handle: () => ({ url: speechModelUrl() }) },
  {
    method: 'POST',
    path: '/api/ai/tts',
    writes: 'viewersToo',
    async handle({ body, reply, user }) {
      // A missing rate becomes 1 here; its type is not checked, since `changeOfRate` copes with
      // whatever comes.
      const { voice, rate = 1, ...fields } = fieldsOf(body);
      const text = String(fields.text ?? '')
        .trim()
        .slice(0, longestText);
      if (!text) throw badRequest('text is required');
      if (typeof voice !== 'string' || !allowedVoices.has(voice)) throw badRequest('Unsupported voice');
      const ownKey = process.env.AZURE_SPEECH_KEY;
      // The cloud is asked only when there is no own key, so an installation with a key does not
      // depend on it.
      if (!ownKey && !(await isKnownToCloud()))
        throw forbidden('The included voice service is not available on this installation.');
      // Counted after the checks above, so a refused request uses up none of the user's texts, and
      // before the service is called, so one too many costs nothing.
      await limitRequests([{ key: `speech for user ${user.id}`, most: mostTexts }]);
      const stop = new AbortController();
      // When the listener leaves or stops the sound, the connection closes and the request to the
      // service is given up with it.
      reply.raw.on('close', () => stop.abort());
      const speaking = ownKey
        ? askSpeechService(ownKey, text, voice, rate, stop.signal)
        : callCloud('/api/ai/tts-relay', {
            method: 'POST',
            body: { text, voice, rate },
            retries: 0,
            signal: stop.signal,
          });
      // No answer at all becomes null and is then treated like a refusal, so the reason stays in
      // the server's log.
      const answer = await speaking.catch((error: Error) => {
        console.warn('The voice service did not answer:', error.message);
        return null;
      });
      if (!answer?.ok) throw silent(answer);
      reply.type('audio/mpeg').header('Cache-Control', 'no-store');
      return answer.content;
    },
  },
];

/**
 * Only 429 keeps its status, so that the page can tell "too many" from "not working". Everything
 * else becomes 502: a 401 about the service key would otherwise look like a refused sign-in.
 */
const silent = (answer: CloudAnswer | null) =>
  new Refusal(answer?.status === 429 ? 429 : 502, 'Voice service unavailable', { errorType: 'service_unavailable' });

async function askSpeechService(key: string, text: string, voice: string, rate: unknown, signal: AbortSignal) {
  refuseInDemo('The voice service');
  const region = process.env.AZURE_SPEECH_REGION || 'eastus';
  // A full address takes precedence, and the region then has no effect.
  const address = process.env.AZURE_SPEECH_URL || `https://${region}.tts.speech.microsoft.com`;
  const headers = {
    'Ocp-Apim-Subscription-Key': key,
    'Content-Type': 'application/ssml+xml',
    'X-Microsoft-OutputFormat': 'audio-24khz-48kbitrate-mono-mp3',
    'User-Agent': 'corvanta-desktop',
  };
  // Only the text needs escaping: the voice is from the fixed list and the rate is built from a
  // number.
  const body = `<speak version="1.0" xmlns="http://www.w3.org/2001/10/synthesis" xml:lang="en-US"><voice name="${voice}"><prosody rate="${changeOfRate(rate)}">${escapeXml(text)}</prosody></voice></speak>`;
  return fetchWithRetry(`${address}/cognitiveservices/v1`, { method: 'POST', headers, body, signal }, { retries: 0 });
}

/**
 * Turns a factor into the signed percentage that SSML expects, within 0.5 and 2: 1.234 gives +23%,
 * 0.1 gives -50% and 3 gives +100%. Zero and what is no number count as 1, which gives +0%.
 */
function changeOfRate(rate: unknown): string {
  const percent = Math.round((Math.min(2, Math.max(0.5, Number(rate) || 1)) - 1) * 100);
  return `${percent < 0 ? '' : '+'}${percent}%`;
}

/**
 * All signs are replaced in a single pass, so the ampersand of an inserted entity is not escaped
 * again.
 */
const entities: Record<string, string> = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;', "'": '&apos;' };

/** Without control characters, which no XML may hold. */
const escapeXml = (text: string) =>
  // biome-ignore lint/suspicious/noControlCharactersInRegex: these are the ones
  text.replace(/[\x00-\x08\x0B\x0C\x0E-\x1F]/g, ' ').replace(/[&<>"']/g, (sign) => entities[sign]!);
