/*
 * Passes tryRoutes index 0 of 4, the lowest index here.
 */
import { tryRoutes } from '../../../../tools/testing/strange-input.ts';

tryRoutes(0, 4);
