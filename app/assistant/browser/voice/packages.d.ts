// What the worker uses of its two packages. Their own types would cost each check of the whole system some seconds.

declare module '@huggingface/transformers' {
  export const env: {
    allowLocalModels: boolean;
    useBrowserCache: boolean;
    remoteHost: string;
    backends: { onnx: { wasm?: object } };
  };
  export function pipeline(task: string, model: string, options: object): Promise<unknown>;
}

declare module 'onnxruntime-web/ort-wasm-simd-threaded.wasm' {
  /** Its address. */
  const address: string;
  export default address;
}
