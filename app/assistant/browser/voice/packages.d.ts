// What the workers use of their packages. Their own types would cost each check of the whole system some seconds.

declare module '@huggingface/transformers' {
  export const env: {
    allowLocalModels: boolean;
    useBrowserCache: boolean;
    remoteHost: string;
    backends: { onnx: { wasm?: object } };
  };
  export function pipeline(task: string, model: string, options: object): Promise<unknown>;
}

declare module 'onnxruntime-web/wasm' {
  export const env: { wasm: object };

  export class Tensor {
    constructor(type: 'float32', data: Float32Array, dims: readonly number[]);
    readonly data: Float32Array;
    readonly dims: readonly number[];
  }

  export class InferenceSession {
    static create(address: string, options: object): Promise<InferenceSession>;
    readonly inputNames: readonly string[];
    readonly outputNames: readonly string[];
    run(inputs: Record<string, Tensor>): Promise<Record<string, Tensor>>;
  }
}

/** The address of the file. */
declare module '*.wasm' {
  const address: string;
  export default address;
}

declare module '*.onnx' {
  const address: string;
  export default address;
}
