interface Answers {
  onSuccess(position: GeolocationPosition): void;
  onError?(error: GeolocationPositionError): void;
}

export class Places {
  /** Where the device is now. */
  get = ({ onSuccess, onError }: Answers): void => navigator.geolocation.getCurrentPosition(onSuccess, onError);
}
