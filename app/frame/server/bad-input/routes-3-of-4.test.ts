/*
 * Passes tryRoutes index 2 of 4, the third of four.
 */
import { tryRoutes } from '../../../../tools/testing/strange-input.ts';

tryRoutes(2, 4);
